import type { VaultOp, VaultOpContext, VaultOpOf } from '../vault-op.ts'
import type { VaultStore } from '../vault-store.ts'

export interface Outcome {
  applied: boolean
  summary: string
  prev?: unknown
}

/** Changes the working copy in place. One that answers `unchanged` must not have touched it. */
export type Operation<Name extends VaultOp['op']> = (
  store: VaultStore,
  op: VaultOpOf<Name>,
  context: VaultOpContext,
) => Outcome

export function applied(summary: string, prev?: unknown): Outcome {
  return { applied: true, summary, prev }
}

export function unchanged(summary: string, prev?: unknown): Outcome {
  return { applied: false, summary, prev }
}

export function noMatch(reference: string): string {
  return `No entity matched "${reference}"`
}
