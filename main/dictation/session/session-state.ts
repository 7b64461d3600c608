import { countWords } from '../../../common/dictation/text/tokens.ts'
import type {
  DictationOutcome,
  DictationOutcomeRecord,
  SessionStateName,
} from '../../../common/dictation/types.ts'

const DEFAULT_TIMING = {
  /** A press held this long is push-to-talk. */
  minHoldMs: 300,
  /** After a short press, a second one within this time starts hands-free. */
  doubleTapMs: 350,
  maxDurationMs: 1_500_000,
  connectTimeoutMs: 5000,
  finalizeTimeoutMs: 6000,
  cleanBudgetMs: 1200,
  /** How long to wait for frames that were captured before the release but haven't arrived. */
  drainMs: 0,
  /** Frames captured this long after the release still count. */
  drainGraceMs: 100,
}
export type SessionTiming = typeof DEFAULT_TIMING

type Time = number | null

export interface DictationState {
  state: SessionStateName
  timing: SessionTiming
  attempt: number
  /** "failed": there is no further attempt, the audio goes to the transcription route. */
  socket: 'none' | 'opening' | 'open' | 'failed'
  configured: boolean
  endSent: boolean
  keyHeld: boolean
  capturing: boolean
  draining: boolean
  /** A frame carried its capture time. */
  stamped: boolean
  asyncFallback: boolean
  asyncInFlight: boolean
  bufferedBytes: number
  sentBytes: number
  finalText: string
  interimText: string
  /** Of the final text. */
  languages: string[]
  localText: string | null
  insertText: string | null
  llmUsed: boolean
  outcome: DictationOutcome | null
  insertVerified: boolean | null
  keyDownAt: Time
  keyUpAt: Time
  tapUpAt: Time
  socketOpenedAt: Time
  socketRequestedAt: Time
  endSentAt: Time
  finishedAt: Time
  cleanStartAt: Time
  cleanBudgetMs: number | null
  cleanEndAt: Time
  insertStartAt: Time
  doneAt: Time
  firstSocketOpenAt: Time
}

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
  | { type: 'asyncResult' | 'cleaned'; text: string }
  /** A prepared text went to the helper: a voice command's rewrite. */
  | { type: 'insertWritten'; text: string }
  | { type: 'inserted'; verified?: boolean }
  | { type: 'insertFailed'; reason: string }
export type SessionEvent = SessionInput & { t: number }

export type SessionNotice = 'handsFree' | 'nothingHeard' | 'maxLength' | 'savedToNotes' | 'offline'

export type SessionEffect =
  | { type: 'startCapture' | 'stopCapture' | 'sendEnd' | 'awaitTurn' | 'abortInsert' | 'keepAudio' }
  | { type: 'openSocket' | 'closeSocket' | 'sendConfig'; attempt: number }
  | { type: 'sendAudio' | 'transcribeAsync'; from: number; to: number }
  | { type: 'clean'; text: string; budgetMs: number }
  | { type: 'insert'; text: string }
  | { type: 'saveToNotes'; text: string; reason: string }
  | { type: 'notice'; kind: SessionNotice }
  | { type: 'record'; record: DictationOutcomeRecord }
  | { type: 'wakeAt'; t: number }

export function initialSessionState(timing?: Partial<SessionTiming>): DictationState {
  return {
    state: 'idle',
    timing: { ...DEFAULT_TIMING, ...timing },
    attempt: 0,
    socket: 'none',
    configured: false,
    endSent: false,
    keyHeld: false,
    capturing: false,
    draining: false,
    stamped: false,
    asyncFallback: false,
    asyncInFlight: false,
    bufferedBytes: 0,
    sentBytes: 0,
    finalText: '',
    interimText: '',
    languages: [],
    localText: null,
    insertText: null,
    llmUsed: false,
    outcome: null,
    insertVerified: null,
    keyDownAt: null,
    keyUpAt: null,
    tapUpAt: null,
    socketOpenedAt: null,
    socketRequestedAt: null,
    endSentAt: null,
    finishedAt: null,
    cleanStartAt: null,
    cleanBudgetMs: null,
    cleanEndAt: null,
    insertStartAt: null,
    doneAt: null,
    firstSocketOpenAt: null,
  }
}

export const isOver = ({ state }: DictationState): boolean =>
  state === 'done' || state === 'cancelled' || state === 'failed'

export function sessionDeadlines(s: DictationState) {
  const { state, timing } = s
  const due = (applies: boolean, from: Time, ms: number) => (applies && from !== null ? from + ms : null)
  const listening = state === 'listening' || state === 'handsFree'
  const finalizing = state === 'finalizing'
  const connecting = (listening || finalizing || state === 'arming') && s.socket === 'opening'
  const awaitsText = finalizing && s.endSent && !s.asyncFallback && s.finishedAt === null
  return {
    drain: due(finalizing && s.draining, s.keyUpAt, timing.drainMs),
    connect: due(connecting, s.socketRequestedAt, timing.connectTimeoutMs),
    hold: due(state === 'arming' && s.keyHeld, s.keyDownAt, timing.minHoldMs),
    tap: due(state === 'arming' && !s.keyHeld, s.tapUpAt, timing.doubleTapMs),
    max: due(listening, s.keyDownAt, timing.maxDurationMs),
    finalize: due(awaitsText, s.endSentAt, timing.finalizeTimeoutMs),
    clean: due(state === 'cleaning', s.cleanStartAt, s.cleanBudgetMs ?? timing.cleanBudgetMs),
  }
}

export function nextWake(state: DictationState): Time {
  const times = Object.values(sessionDeadlines(state)).filter(time => time !== null)
  return times.length > 0 ? Math.min(...times) : null
}

/** A longer text gives the model more time, up to three seconds. */
export function cleanBudgetFor(text: string, base: number): number {
  return Math.min(Math.max(base, 3000), base + Math.max(0, countWords(text) - 20) * 15)
}

export function foldSttTokens(
  { finalText, languages }: Pick<DictationState, 'finalText' | 'languages'>,
  tokens: readonly SttToken[],
): Pick<DictationState, 'finalText' | 'interimText' | 'languages'> {
  const spoken = tokens.filter(token => !['<end>', '<fin>'].includes(token.text.trim()))
  const final = spoken.filter(token => token.is_final)
  const textOf = (part: SttToken[]) => part.map(token => token.text).join('')
  return {
    finalText: finalText + textOf(final),
    interimText: textOf(spoken.filter(token => !token.is_final)),
    languages: [...new Set([...languages, ...final.flatMap(token => token.language || [])])],
  }
}
