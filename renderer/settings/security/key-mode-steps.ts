/**
 * The two ways between the encryption modes, step by step. An event that doesn't fit the current step changes
 * nothing, so neither a double click nor a late response can skip one.
 */

export type OptInStep =
  | { at: 'idle' | 'explain' | 'preparing' | 'saving' | 'done' }
  | { at: 'ceremony'; code: string }
  | { at: 'failed'; error: string }

export type OptInEvent =
  | { type: 'start' | 'confirm' | 'saved' | 'completed' | 'cancel' | 'close' }
  | { type: 'prepared'; code: string }
  | { type: 'failed'; error: string }

export function e2eeOptInReducer(step: OptInStep, event: OptInEvent): OptInStep {
  const { at } = step
  switch (event.type) {
    case 'start':
      return at === 'idle' ? { at: 'explain' } : step
    case 'confirm':
      return at === 'explain' ? { at: 'preparing' } : step
    case 'prepared':
      return at === 'preparing' ? { at: 'ceremony', code: event.code } : step
    case 'saved':
      return at === 'ceremony' ? { at: 'saving' } : step
    case 'completed':
      return at === 'saving' ? { at: 'done' } : step
    case 'failed':
      return at === 'preparing' || at === 'saving' ? { at: 'failed', error: event.error } : step
    case 'cancel':
      return at === 'explain' || at === 'ceremony' ? { at: 'idle' } : step
    case 'close':
      return at === 'done' || at === 'failed' ? { at: 'idle' } : step
  }
}

export type OptOutStep = { at: 'idle' | 'confirm' | 'working' | 'done' } | { at: 'failed'; error: string }

export type OptOutEvent =
  { type: 'start' | 'confirm' | 'completed' | 'cancel' | 'close' } | { type: 'failed'; error: string }

export function e2eeOptOutReducer(step: OptOutStep, event: OptOutEvent): OptOutStep {
  const { at } = step
  switch (event.type) {
    case 'start':
      return at === 'idle' ? { at: 'confirm' } : step
    case 'confirm':
      return at === 'confirm' ? { at: 'working' } : step
    case 'completed':
      return at === 'working' ? { at: 'done' } : step
    case 'failed':
      return at === 'working' ? { at: 'failed', error: event.error } : step
    case 'cancel':
      return at === 'confirm' ? { at: 'idle' } : step
    case 'close':
      return at === 'done' || at === 'failed' ? { at: 'idle' } : step
  }
}
