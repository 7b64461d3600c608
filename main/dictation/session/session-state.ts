import { countWords } from '../../../common/dictation/text/tokens.ts'
import type {
  DictationOutcome,
  DictationOutcomeRecord,
  SessionStateName,
} from '../../../common/dictation/types.ts'

export const TIMING = {
  /** A press held this long is push-to-talk. */
  minHoldMs: 300,
  /** After a short press, a second one within this time starts hands-free. */
  doubleTapMs: 350,
  maxDurationMs: 1_500_000,
  connectTimeoutMs: 5000,
  finalizeTimeoutMs: 6000,
  /** How long to wait for frames that were captured before the release but haven't arrived. */
  drainMs: 1000,
  /** Frames captured this long after the release still count. */
  drainGraceMs: 100,
}
/** For the model. A longer text gives it more. */
const CLEAN_BUDGET_MS = { least: 1200, most: 3000 }

type Time = number | null

/** A session before its first key. */
export const IDLE = {
  state: 'idle' as SessionStateName,
  attempt: 0,
  /** "failed": there is no further attempt, the audio goes to the transcription route. */
  socket: 'none' as 'none' | 'opening' | 'open' | 'failed',
  configured: false,
  endSent: false,
  keyHeld: false,
  capturing: false,
  draining: false,
  /** A frame carried its capture time. */
  stamped: false,
  asyncFallback: false,
  asyncInFlight: false,
  bufferedBytes: 0,
  sentBytes: 0,
  finalText: '',
  /** Of the final text. */
  languages: [] as string[],
  localText: null as string | null,
  insertText: null as string | null,
  llmUsed: false,
  outcome: null as DictationOutcome | null,
  insertVerified: null as boolean | null,
  keyDownAt: null as Time,
  keyUpAt: null as Time,
  tapUpAt: null as Time,
  socketRequestedAt: null as Time,
  endSentAt: null as Time,
  finishedAt: null as Time,
  cleanStartAt: null as Time,
  cleanBudgetMs: 0,
  cleanEndAt: null as Time,
  insertStartAt: null as Time,
  doneAt: null as Time,
  firstSocketOpenAt: null as Time,
}
export type DictationState = typeof IDLE

export interface SttToken {
  text: string
  is_final?: boolean
  language?: string
}

export type SessionInput =
  | { type: 'keyDown' | 'keyUp' | 'lock' | 'finish' | 'cancel' | 'tick' | 'captureDrained' }
  /** It was never meant: nothing is kept or told. */
  | { type: 'discard' }
  | { type: 'audio'; bytes: number; at?: number }
  | { type: 'socketOpen'; attempt: number }
  | { type: 'socketClosed'; attempt: number; clean?: boolean }
  | { type: 'tokens'; tokens: SttToken[] }
  | { type: 'finished' | 'asyncFailed' | 'cleanFailed' }
  /** The text may be written now. */
  | { type: 'turn' }
  | { type: 'asyncResult'; text: string; languages: string[] }
  | { type: 'cleaned'; text: string }
  /** A prepared text went to the helper: a voice command's rewrite. */
  | { type: 'insertWritten'; text: string }
  | { type: 'inserted'; verified?: boolean }
  | { type: 'insertFailed'; reason: string }
export type SessionEvent = SessionInput & { t: number }

export type SessionNotice = 'maxLength' | 'savedToNotes' | 'offline'

export type SessionEffect =
  | { type: 'startCapture' | 'stopCapture' | 'sendEnd' | 'awaitTurn' | 'abortInsert' | 'keepAudio' }
  | { type: 'closeSocket' | 'sendConfig' | 'transcribeAsync' }
  | { type: 'openSocket'; attempt: number }
  | { type: 'sendAudio'; bytes: number }
  | { type: 'clean'; budgetMs: number }
  | { type: 'insert'; text: string }
  | { type: 'saveToNotes'; text: string; reason: string }
  | { type: 'notice'; kind: SessionNotice }
  | { type: 'record'; record: DictationOutcomeRecord }
  | { type: 'wakeAt'; t: number }

export const isOver = ({ state }: DictationState): boolean =>
  state === 'done' || state === 'cancelled' || state === 'failed'

export function sessionDeadlines(s: DictationState) {
  const { state } = s
  const due = (applies: boolean, from: Time, ms: number) => (applies && from !== null ? from + ms : null)
  const listening = state === 'listening' || state === 'handsFree'
  const finalizing = state === 'finalizing'
  const connecting = (listening || finalizing || state === 'arming') && s.socket === 'opening'
  const awaitsText = finalizing && s.endSent && !s.asyncFallback && s.finishedAt === null
  return {
    drain: due(finalizing && s.draining, s.keyUpAt, TIMING.drainMs),
    connect: due(connecting, s.socketRequestedAt, TIMING.connectTimeoutMs),
    hold: due(state === 'arming' && s.keyHeld, s.keyDownAt, TIMING.minHoldMs),
    tap: due(state === 'arming' && !s.keyHeld, s.tapUpAt, TIMING.doubleTapMs),
    max: due(listening, s.keyDownAt, TIMING.maxDurationMs),
    finalize: due(awaitsText, s.endSentAt, TIMING.finalizeTimeoutMs),
    clean: due(state === 'cleaning', s.cleanStartAt, s.cleanBudgetMs),
  }
}

export function nextWake(state: DictationState): Time {
  const times = Object.values(sessionDeadlines(state)).filter(time => time !== null)
  return times.length > 0 ? Math.min(...times) : null
}

export function cleanBudgetFor(text: string): number {
  const { least, most } = CLEAN_BUDGET_MS
  return Math.min(most, least + Math.max(0, countWords(text) - 20) * 15)
}

export function foldSttTokens(
  { finalText, languages }: Pick<DictationState, 'finalText' | 'languages'>,
  tokens: readonly SttToken[],
): Pick<DictationState, 'finalText' | 'languages'> {
  const final = tokens.filter(token => token.is_final && !['<end>', '<fin>'].includes(token.text.trim()))
  return {
    finalText: finalText + final.map(token => token.text).join(''),
    languages: [...new Set([...languages, ...final.flatMap(token => token.language || [])])],
  }
}
