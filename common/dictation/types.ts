export type DictationMode = 'dictate' | 'note' | 'command'

/** "ignored" is a tap that never became a dictation. */
export type DictationOutcome =
  'inserted' | 'savedToNotes' | 'notInserted' | 'empty' | 'cancelled' | 'failed' | 'ignored'

export type SessionStateName =
  | 'idle'
  | 'arming'
  | 'listening'
  | 'handsFree'
  | 'finalizing'
  | 'cleaning'
  | 'inserting'
  | 'done'
  | 'cancelled'
  | 'failed'

export const APP_CATEGORIES = ['chat', 'ai', 'email', 'code', 'terminal', 'notes', 'docs'] as const
export type AppCategory = (typeof APP_CATEGORIES)[number]

export const WRITING_STYLES = ['casual', 'neutral', 'formal'] as const
export type WritingStyle = (typeof WRITING_STYLES)[number]

/** Whose key codes and default keys apply. Linux uses those of macOS. */
export type KeyLayout = 'darwin' | 'win32'

export function keyLayoutOf(system: string | undefined): KeyLayout {
  return system === 'win32' ? 'win32' : 'darwin'
}

export interface DictationOutcomeRecord {
  outcome: DictationOutcome
  text: string | null
  words: number
  speechSec: number
  llmUsed: boolean
  latencyMs: number | null
  stages: {
    connectMs: number | null
    finalizeMs: number | null
    llmMs: number | null
    insertMs: number | null
  }
  attempts: number
  asyncFallback: boolean
}

/**
 * "clipboardBusy": the user's clipboard could not be copied, so it was left alone. "keyHeld": a modifier key stayed
 * down, with which the paste keys would mean something else.
 */
export const INSERT_FAILURES = [
  'secureField',
  'noField',
  'notInserted',
  'clipboardBusy',
  'keyHeld',
  'appError',
] as const
export type InsertFailure = (typeof INSERT_FAILURES)[number]
export type InsertResult = 'ok' | 'unverified' | 'timeout' | InsertFailure

export type DictationSound = 'start' | 'stop' | 'cancel'
