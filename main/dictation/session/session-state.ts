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

/** A session before its first key. */
const IDLE = {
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
  cleanBudgetMs: null as number | null,
  cleanEndAt: null as Time,
  insertStartAt: null as Time,
  doneAt: null as Time,
  firstSocketOpenAt: null as Time,
}
export type DictationState = typeof IDLE & { timing: SessionTiming }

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
  | { type: 'closeSocket' | 'sendConfig' | 'transcribeAsync' }
  | { type: 'openSocket'; attempt: number }
  | { type: 'sendAudio'; bytes: number }
  | { type: 'clean'; text: string; budgetMs: number }
  | { type: 'insert'; text: string }
  | { type: 'saveToNotes'; text: string; reason: string }
  | { type: 'notice'; kind: SessionNotice }
  | { type: 'record'; record: DictationOutcomeRecord }
  | { type: 'wakeAt'; t: number }

export function initialSessionState(timing?: Partial<SessionTiming>): DictationState {
  return { ...IDLE, timing: { ...DEFAULT_TIMING, ...timing } }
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
): Pick<DictationState, 'finalText' | 'languages'> {
  const final = tokens.filter(token => token.is_final && !['<end>', '<fin>'].includes(token.text.trim()))
  return {
    finalText: finalText + final.map(token => token.text).join(''),
    languages: [...new Set([...languages, ...final.flatMap(token => token.language || [])])],
  }
}
