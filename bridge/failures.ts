import { listener, request, send } from './contract.ts'

/** A failure the user must hear of although nobody asked; both texts are translated already. */
export interface CriticalErrorEvent {
  source: string
  message: string
}

export const error = {
  onCritical: listener<CriticalErrorEvent>(),
}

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

export const debug = {
  /** Returns the saved file's path, or null when the user cancelled. */
  exportLog: request<[], string | null>(),
}
