import {
  type DictationHelperEvent,
  type HelperStatus,
  helperBindings,
} from '../../../common/dictation/helper-protocol.ts'
import { type BindingAction, bindingOf } from '../../../common/dictation/keys/bindings.ts'
import {
  type EngineCommand,
  hotkeyCommands,
  isSpeaking,
  type SessionView,
} from '../../../common/dictation/keys/hotkey-commands.ts'
import { isListening } from '../../../common/dictation/pill-view.ts'
import { sanitizeForInsert } from '../../../common/dictation/text/insertion-point.ts'
import type { DictationMode, InsertResult } from '../../../common/dictation/types.ts'
import { sleep } from '../../../common/timers.ts'
import { inBackground } from '../../basics/in-background.ts'
import { HelperRequests } from '../helper/helper-requests.ts'
import { type DictationState, isOver, TIMING } from '../session/session-state.ts'
import { ActiveDictation, type Engine } from './active-dictation.ts'
import { PillState } from './pill-state.ts'
import type { ControllerPorts } from './ports.ts'
import { type Frame, PreRoll } from './pre-roll.ts'
import { sessionHost } from './session-host.ts'
import { settle } from './settle.ts'

const LEVEL_EVERY_MS = 33
const SPEECH_RMS = 0.02
const SILENCE_FINISH_MS = 60_000
/** By then the user has moved on, and typed text would land in the wrong place. */
const DETACH_MS = 8000
const WARM_GAP_MS = 4000
/** The program may be slow to tell about its field. */
const FIELD_WAIT_MS = 400
/** Two presses this close were meant as one. */
const DOUBLE_PRESS_MS = TIMING.doubleTapMs

/** Turns hot keys and microphone frames into dictations. One may be spoken while those before it are written. */
export class DictationController {
  readonly pill: PillState
  readonly #ports: ControllerPorts
  readonly #engine: Engine
  readonly #preRoll: PreRoll
  /** Those that aren't over, as they were spoken. */
  #dictations: ActiveDictation[] = []
  #stoppedAt = 0
  /** The key that is down has ended hands-free: the hands-free key behind it belongs to that press. */
  #hasEndedHandsFree = false
  #lastLevelAt = 0
  #lastWarmAt = 0
  /** The last dictation keeps the microphone open until then; a mere shortcut changes nothing about it. */
  #micWarmUntil = 0
  /** It was to be closed while somebody dictated. */
  #closesMic = false
  #helperClockOffset = Infinity
  #helperFrames = 0

  constructor(ports: ControllerPorts) {
    // one dictation may end while the next is being recorded
    const isRecording = () =>
      this.#preRoll.isOpen || this.#dictations.some(each => each.run.current.capturing)
    const capture = {
      start: ports.capture.start,
      stop: (warmMs: number) => {
        const now = Date.now()
        this.#micWarmUntil = Math.max(this.#micWarmUntil, now + (this.#closesMic ? 0 : warmMs))
        if (isRecording()) return
        this.#closesMic = false
        ports.capture.stop(this.#micWarmUntil - now)
      },
    }
    this.#ports = { ...ports, capture }
    this.pill = new PillState(ports.onPill)
    this.#preRoll = new PreRoll(capture)
    this.#engine = {
      ports: this.#ports,
      pill: this.pill,
      requests: new HelperRequests(ports.sendToHelper),
      lastPastes: new Map(),
      keyReleased: async () => this.#active?.keyReleased.promise,
    }
  }

  get running(): boolean {
    return this.#dictations.length > 0
  }

  /** The one that the keys and the pill are about. */
  get #active(): ActiveDictation | null {
    return this.#dictations.findLast(each => !each.detached) ?? null
  }

  configureHelper(): void {
    const { sendToHelper, settings } = this.#ports
    const { enabled, bindings } = settings()
    // the pill's page is the microphone
    sendToHelper({ cmd: 'hotkeyCapture', on: false })
    sendToHelper({ cmd: 'configure', bindings: enabled ? helperBindings(bindings) : [] })
    sendToHelper({ cmd: 'warm', seconds: 0 })
    this.#tellHelper()
    sendToHelper({ cmd: 'permissions' })
  }

  #tellHelper(): void {
    const view = this.#view()
    this.#ports.sendToHelper({ cmd: 'session', active: view.phase !== null, speaking: isSpeaking(view) })
  }

  onHelperStatus(status: HelperStatus): void {
    if (status === 'starting') return
    if (status === 'ready' || status === 'stopped') this.pill.clearError('reconnecting')
    if (status === 'ready') return this.configureHelper()
    // no key could end it any more
    this.#hasEndedHandsFree = false
    this.#preRoll.drop()
    this.#active?.keyReleased.resolve()
    this.#active?.run.dispatch({ type: this.#active.state === 'arming' ? 'cancel' : 'finish' })
    this.#engine.requests.failInsertions()
    if (status !== 'stopped' && this.#ports.settings().enabled) this.pill.error('reconnecting')
  }

  onHelperEvent(event: DictationHelperEvent): void {
    switch (event.evt) {
      case 'keyDown':
      case 'keyUp': {
        const transit = Date.now() - event.t
        this.#helperClockOffset = Math.min(this.#helperClockOffset, transit)
        if (this.#active && event.evt === 'keyUp')
          this.#active.keyUpTransitMs ??= Math.round(transit - this.#helperClockOffset)
        return this.#onKey(
          event.evt === 'keyDown' ? 'down' : 'up',
          event.action,
          event.t + this.#helperClockOffset,
        )
      }
      case 'armed':
        if (!event.on) this.#preRoll.drop()
        else if (!isSpeaking(this.#view()) && this.#mayStart()) this.#preRoll.start()
        return
      case 'cancel':
        if (event.reason !== 'otherKey') return this.cancel()
        // a shortcut that began like a held dictation key says nothing about a dictation that isn't held
        if (this.#active?.isKeyDown) this.#active.run.dispatch({ type: 'discard' })
        return
      case 'audio':
        if (this.#helperFrames++ % 500 === 0) this.#ports.sendToHelper({ cmd: 'stopCapture' })
        return
      case 'level':
        return this.#onLevel(event.rms)
      case 'error':
        if (event.code === 'micUnavailable') this.onMicrophoneFailed()
        return
      default:
        this.#engine.requests.onAnswer(event)
    }
  }

  onFrame(pcm: Buffer, rms?: number, at?: number, late?: number): void {
    const frame = { pcm, rms, at, late, recvAt: Date.now() }
    // the last frames of one may come when the next has begun
    if (!this.#dictations.some(each => this.#feed(each, frame))) this.#preRoll.add(frame)
  }

  /** Returns whether the frame belongs to that dictation. */
  #feed(active: ActiveDictation, { pcm, rms, at, late, recvAt }: Frame): boolean {
    const { run, account } = active
    if (!run.current.capturing) return false
    active.frames++
    if (at !== undefined) active.latency.add({ at, recvAt, late }, run.current.keyUpAt)
    if (!run.audio(pcm, at)) return false
    if (active.spooled) active.spooled = account.spool.append(active.id, pcm)
    if (rms !== undefined) this.#onLevel(rms)
    if (Date.now() - active.lastSpeechAt > SILENCE_FINISH_MS) this.finish()
    return true
  }

  onMicrophoneFailed(): void {
    // a dictation that follows tries again, and tells
    if (this.#preRoll.drop()) return
    // what was said before it broke is still written down
    if (this.#active?.frames) return this.finish()
    this.cancel()
    this.pill.error('micUnavailable')
  }

  /** Closes it at once, unless somebody is dictating. */
  closeWarmMicrophone(): void {
    this.#micWarmUntil = 0
    this.#closesMic = true
    this.#ports.capture.stop(0)
  }

  finish(): void {
    this.#active?.run.dispatch({ type: 'finish' })
  }

  cancel(): void {
    this.#active?.run.dispatch({ type: 'cancel' })
  }

  /** The application is ending: what isn't written is recovered from its spool at the next start. */
  interrupt(): void {
    for (const { account, id } of this.#dictations) account.spool.release(id)
    this.#dictations = []
  }

  cancelFromPill(): void {
    const active = this.#active
    if (!active) this.pill.dismiss()
    else if (this.#view().phase === 'busy') this.#detach(active)
    else this.cancel()
  }

  /** Types a text of the history into whatever has the focus. */
  pasteText(text: string): Promise<InsertResult> {
    return this.#engine.requests.insert(sanitizeForInsert(text))
  }

  #onKey(type: 'down' | 'up', action: BindingAction, t: number): void {
    const ports = this.#ports
    if (action === 'pauseRecording' && type === 'down' && ports.isMeetingRecording()) ports.onPauseRecording()
    if (type === 'up' && this.#active) {
      this.#active.isKeyDown = false
      this.#active.keyReleased.resolve()
    }
    if (action !== 'handsFree') this.#hasEndedHandsFree = false
    else if (this.#hasEndedHandsFree) return
    const styleOf = (of: BindingAction) => bindingOf(ports.settings().bindings, of)?.style ?? 'hold'
    const view = this.#view()
    for (const command of hotkeyCommands({ type, action }, view, styleOf)) {
      if (command.type === 'press' && view.phase === 'handsFree')
        this.#hasEndedHandsFree = action !== 'handsFree'
      this.#obey(command, t)
    }
  }

  #view(): SessionView {
    if (!this.#active) return { mode: null, phase: null }
    const { state, mode } = this.#active
    return {
      mode,
      phase: state === 'arming' || state === 'listening' || state === 'handsFree' ? state : 'busy',
    }
  }

  #obey(command: EngineCommand, t: number): void {
    const active = this.#active
    switch (command.type) {
      case 'press':
      case 'lock': {
        const type = command.type === 'press' ? 'keyDown' : 'lock'
        if (active && isSpeaking(this.#view())) return active.run.dispatch({ type }, t)
        if (type === 'lock' && Date.now() - this.#stoppedAt < DOUBLE_PRESS_MS) return
        return this.#start(command.mode, type, t)
      }
      case 'release':
        active?.run.dispatch({ type: 'keyUp' }, t)
        return this.#warmClean(WARM_GAP_MS)
      case 'stop':
        this.#stoppedAt = t
        return active?.run.dispatch({ type: active.state === 'handsFree' ? 'keyDown' : 'keyUp' }, t)
      case 'cancel':
        return this.cancel()
      case 'retarget':
        if (!active) return
        active.mode = command.mode
        if (active.mode === 'command') active.selection = this.#engine.requests.readSelection()
        this.#showState(active)
    }
  }

  #mayStart(): boolean {
    const { settings, account, isMeetingRecording } = this.#ports
    return settings().enabled && account() !== null && !isMeetingRecording()
  }

  #start(mode: DictationMode, type: 'keyDown' | 'lock', t: number): void {
    const ports = this.#ports
    const account = ports.account()
    if (!account || !this.#mayStart()) {
      this.#preRoll.drop()
      ports.sendToHelper({ cmd: 'stopCapture' })
      if (ports.settings().enabled) this.pill.error(account ? 'meetingRecording' : 'signedOut')
      return
    }
    const { since, frames } = this.#preRoll.take()
    const active = new ActiveDictation(mode, since, account, this.#engine, own =>
      sessionHost(this.#engine, own, state => this.#onRunState(own, state)),
    )
    this.#dictations.push(active)
    active.fieldTold = this.#readField(active)
    if (mode === 'command') active.selection = this.#engine.requests.readSelection()
    active.spooled = account.spool.open({ id: active.id, mode, at: active.startedAt })
    active.loopDelay.enable()
    const cancel = () => active.run.dispatch({ type: 'cancel' })
    account.signal.addEventListener('abort', cancel, { signal: active.run.signal })
    active.run.dispatch({ type }, t)
    this.#tellHelper()
    for (const frame of frames) this.#feed(active, frame)
    if (mode !== 'note') this.#warmClean(0)
  }

  #readField(active: ActiveDictation): Promise<void> {
    const told = this.#engine.requests.readContext(context => {
      // what is known of the field holds until it answers again
      if (!context.fieldFollows || !active.field.context) active.field.tell(context)
      if (active.field.context?.secure) this.#keepSecret(active)
    })
    return Promise.race([told, sleep(FIELD_WAIT_MS)])
  }

  /** The texts follow each other, and each continues what is there by then. */
  async #takeTurn(active: ActiveDictation): Promise<void> {
    const earlier = this.#dictations.slice(0, this.#dictations.indexOf(active))
    await Promise.all(earlier.map(each => each.written.promise))
    if (isOver(active.run.current)) return
    active.detachTimer = setTimeout(() => this.#giveUpWaiting(active), DETACH_MS)
    await this.#readField(active)
  }

  #onLevel(rms: number): void {
    const active = this.#active
    const now = Date.now()
    if (!active) return
    active.peak = Math.max(active.peak, rms)
    if (rms >= SPEECH_RMS) active.lastSpeechAt = now
    if (now - this.#lastLevelAt < LEVEL_EVERY_MS) return
    this.#lastLevelAt = now
    this.pill.send({ type: 'level', rms })
  }

  #onRunState(active: ActiveDictation, current: DictationState): void {
    const { state } = current
    const previous = active.state
    if (!this.#dictations.includes(active) || state === previous) return
    active.state = state
    if (isListening(state) && !isListening(previous)) this.#ports.onSound('start')
    if (current.outcome === 'cancelled' && isListening(previous)) this.#ports.onSound('cancel')
    if (state === 'finalizing') {
      this.#ports.onSound('stop')
      active.turn = this.#takeTurn(active)
      this.#tellHelper()
    }
    // from here on, each step has a limit of its own
    if (state === 'inserting') clearTimeout(active.detachTimer)
    this.#showState(active)
    if (isOver(current)) this.#end(active)
  }

  #showState(active: ActiveDictation): void {
    const { run, mode, detached, keepPill } = active
    const { state, outcome, insertVerified: verified } = run.current
    if (detached || (keepPill && outcome === 'inserted')) return
    // the pill is about the next one, except for words that only the clipboard has
    if (active !== this.#active && outcome !== 'notInserted') return
    if (mode === 'note' && outcome === 'inserted') this.pill.notice('noteSaved')
    else this.pill.send({ type: 'session', state, outcome, verified, mode, t: Date.now() })
  }

  #keepSecret(active: ActiveDictation): void {
    if (isOver(active.run.current)) return
    active.isFieldSecure = true
    if (!active.isSecret) return
    active.spooled = false
    active.account.spool.discard(active.id)
  }

  #giveUpWaiting(active: ActiveDictation): void {
    this.#detach(active)
    if (active.mode === 'command' || active.isSecret) this.pill.error('failed')
    else this.pill.notice(active.isOffline ? 'queuedOffline' : 'textLater')
  }

  #detach(active: ActiveDictation): void {
    if (active.detached) return
    if (active === this.#active) this.pill.dismiss()
    active.detached = true
    clearTimeout(active.detachTimer)
    // an instruction is of no use as a note, and its rewrite must not be typed later
    if (active.mode === 'command' || active.isSecret) return active.run.dispatch({ type: 'cancel' })
    // a paste that still waits for a key's release is given up; the text then goes to the notes
    if (active.state === 'inserting') this.#ports.sendToHelper({ cmd: 'cancelInsert' })
    active.written.resolve()
    this.#handBack()
  }

  #end(active: ActiveDictation): void {
    const ports = this.#ports
    clearTimeout(active.detachTimer)
    active.loopDelay.disable()
    this.#dictations = this.#dictations.filter(each => each !== active)
    active.written.resolve()
    active.keyReleased.resolve()
    this.#handBack()
    if (!active.account.signal.aborted) ports.keys.warm()
    inBackground('dictation', 'a dictation could not be stored', () => settle(this.#engine, active))
  }

  /** Escape and the pill are now for the dictation before, or Escape for the other programs. */
  #handBack(): void {
    this.#tellHelper()
    if (this.#active && !this.pill.view.visible) this.#showState(this.#active)
  }

  #warmClean(gapMs: number): void {
    if (Date.now() - this.#lastWarmAt < gapMs) return
    this.#lastWarmAt = Date.now()
    this.#ports.api.warm()
  }
}
