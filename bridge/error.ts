import { listener } from './contract.ts'

/** A failure the user must hear of although nobody asked; both texts are translated already. */
export interface CriticalErrorEvent {
  source: string
  message: string
}

export const error = {
  onCritical: listener<CriticalErrorEvent>(),
}
