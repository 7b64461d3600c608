import { randomUUID } from 'node:crypto'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import type { CleanupContext } from '../../../common/dictation/text/pipeline.ts'
import type { DictationMode, DictationOutcomeRecord } from '../../../common/dictation/types.ts'
import type { HelperRequests, SelectionAnswer } from '../helper/helper-requests.ts'
import { DictationSession, type SessionHost } from '../session/dictation-session.ts'
import { FrameLatencyStats } from '../session/frame-latency.ts'
import type { FocusedField } from './focused-field.ts'
import type { PillState } from './pill-state.ts'
import type { AccountPorts, ControllerPorts } from './ports.ts'

/** What the controller shares with the steps of a dictation. */
export interface Engine {
  ports: ControllerPorts
  pill: PillState
  field: FocusedField
  requests: HelperRequests
}

/** What is known about the running dictation besides its state machine. */
export class ActiveDictation {
  /** Also names its history row and its spool. */
  readonly id = randomUUID()
  readonly startedAt: number
  readonly account: AccountPorts
  readonly run: DictationSession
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
  /** The helper has told about the field that has the focus. */
  readonly fieldTold = Promise.withResolvers<void>()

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
    account: AccountPorts,
    hostFor: (active: ActiveDictation) => SessionHost,
  ) {
    this.mode = mode
    this.startedAt = startedAt
    this.account = account
    this.run = new DictationSession(hostFor(this))
  }

  cleanupContext({ field }: Engine): CleanupContext {
    const context = field.cleanupContext(this.mode, this.account.lexicon.current)
    return { ...context, languages: this.languages }
  }

  /** Its words may be a password: they are stored nowhere. */
  get isSecret(): boolean {
    return this.mode !== 'note' && (this.isFieldSecure || this.failure === 'secureField')
  }
}
