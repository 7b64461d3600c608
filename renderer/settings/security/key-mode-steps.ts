/**
 * The two ways between the encryption modes: which step follows at an event. An event that doesn't fit the current step
 * changes nothing, so neither a double click nor a late response can skip one.
 */
const OPT_IN = {
  start: { idle: 'explain' },
  confirm: { explain: 'preparing' },
  prepared: { preparing: 'ceremony' },
  saved: { ceremony: 'saving' },
  completed: { saving: 'done' },
  failed: { preparing: 'failed', saving: 'failed' },
  cancel: { explain: 'idle', ceremony: 'idle' },
  close: { done: 'idle', failed: 'idle' },
}
const OPT_OUT = {
  start: { idle: 'confirm' },
  confirm: { confirm: 'working' },
  completed: { working: 'done' },
  failed: { working: 'failed' },
  cancel: { confirm: 'idle' },
  close: { done: 'idle', failed: 'idle' },
}

export type OptInStep =
  | { at: 'idle' | 'explain' | 'preparing' | 'saving' | 'done' }
  | { at: 'ceremony'; code: string }
  | { at: 'failed'; error: string }

export type OptInEvent =
  | { type: 'start' | 'confirm' | 'saved' | 'completed' | 'cancel' | 'close' }
  | { type: 'prepared'; code: string }
  | { type: 'failed'; error: string }

export type OptOutStep = { at: 'idle' | 'confirm' | 'working' | 'done' } | { at: 'failed'; error: string }

export type OptOutEvent =
  { type: 'start' | 'confirm' | 'completed' | 'cancel' | 'close' } | { type: 'failed'; error: string }

export function e2eeOptInReducer(step: OptInStep, { type, ...facts }: OptInEvent): OptInStep {
  return follow(step, OPT_IN[type], facts)
}

export function e2eeOptOutReducer(step: OptOutStep, { type, ...facts }: OptOutEvent): OptOutStep {
  return follow(step, OPT_OUT[type], facts)
}

function follow<Step extends { at: string }>(step: Step, next: Record<string, string>, facts: object): Step {
  return next[step.at] ? ({ at: next[step.at], ...facts } as Step) : step
}
