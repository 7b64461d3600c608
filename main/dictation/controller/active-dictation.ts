import { randomUUID } from 'node:crypto'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import type { CleanupContext } from '../../../common/dictation/text/pipeline.ts'
import type {
  DictationMode,
  DictationOutcomeRecord,
  SessionStateName,
} from '../../../common/dictation/types.ts'
import type { DictationAccount } from '../dictation-account.ts'
import type { HelperRequests, SelectionAnswer } from '../helper/helper-requests.ts'
import { DictationSession } from '../session/dictation-session.ts'
import { FrameLatencyStats } from '../session/frame-latency.ts'
import { FocusedField, type LastPastes } from './focused-field.ts'
import type { PillState } from './pill-state.ts'
import type { ControllerPorts } from './ports.ts'
import type { SessionHost } from './session-host.ts'

/** What the controller shares with the steps of a dictation. */
export interface Engine {
  ports: ControllerPorts
  pill: PillState
  requests: HelperRequests
  lastPastes: LastPastes
  /** Resolves when no dictation key is down. */
  keyReleased: () => Promise<void>
}

/** What is known about a dictation besides its state machine. */
export class ActiveDictation {
  /** Also names its history row and its spool. */
  readonly id = randomUUID()
  readonly startedAt: number
  /** Of whoever was signed in when it began. */
  readonly account: DictationAccount
  readonly field: FocusedField
  readonly run: DictationSession
  /** The last one that the controller heard of. */
  state: SessionStateName = 'idle'
  mode: DictationMode

  /** The recognised text. */
  spoken = ''
  languages: readonly string[] = []
  selection: Promise<SelectionAnswer> | null = null
  /** How asking the model ended; null when it wasn't asked. */
  cleanResult: string | null = null
  record: DictationOutcomeRecord | null = null
  /** Why the text went to the notes. */
  failure: string | null = null
  /** It began in a password field. */
  isFieldSecure = false
  /** The backend couldn't be reached. */
  isOffline = false
  /** The speech service refused the key, or the account there is empty. */
  isRefused = false
  /** The audio, when it is to go to the offline queue. */
  kept: Buffer | null = null
  note: Promise<string | null> | null = null
  spooled = false
  /** The key that began it is down, and may yet be the beginning of another program's shortcut. */
  readonly keyReleased = Promise.withResolvers<void>()
  isKeyDown = true
  /** The helper has told about the field that has the focus, or takes too long. */
  fieldTold: Promise<void> | undefined
  /** The dictations before it are written, and it is known what stands before the caret. */
  turn: Promise<void> | undefined
  /** It is over, or the user no longer waits for it. */
  readonly written = Promise.withResolvers<void>()

  /** The user no longer waits for it: the text is saved, not typed. */
  detached = false
  detachTimer: NodeJS.Timeout | undefined
  /** The pill shows a notice that "Done" must not replace. */
  keepPill = false
  lastSpeechAt = Date.now()

  // for the log
  frames = 0
  peak = 0
  keyUpTransitMs: number | null = null
  readonly latency = new FrameLatencyStats()
  readonly loopDelay = monitorEventLoopDelay({ resolution: 10 })

  constructor(
    mode: DictationMode,
    startedAt: number,
    account: DictationAccount,
    { ports, lastPastes }: Engine,
    hostFor: (active: ActiveDictation) => SessionHost,
  ) {
    this.mode = mode
    this.startedAt = startedAt
    this.account = account
    this.field = new FocusedField(ports.settings, lastPastes)
    this.run = new DictationSession(hostFor(this))
  }

  cleanupContext(): CleanupContext {
    const context = this.field.cleanupContext(this.mode, this.account.lexicon.current)
    return { ...context, languages: this.languages }
  }

  /** Its words may be a password: they are stored nowhere. */
  get isSecret(): boolean {
    return this.mode !== 'note' && (this.isFieldSecure || this.failure === 'secureField')
  }
}
