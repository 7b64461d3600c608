/*
 * Packs an error's source, message and optional stack into the single report object that is sent.
 */
import { send } from './contract.ts'

export interface RendererErrorReport {
  source?: string
  message?: string
  stack?: string
}

export const log = {
  rendererError: send<[source: string, message: string, stack?: string], [RendererErrorReport]>(
    undefined,
    (source, message, stack) => [{ source, message, stack }],
  ),
}
