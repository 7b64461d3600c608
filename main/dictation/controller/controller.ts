import {
  type DictationHelperEvent,
  type HelperStatus,
  helperBindings,
} from '../../../common/dictation/helper-protocol.ts'
import { type BindingAction, bindingOf } from '../../../common/dictation/keys/bindings.ts'
import {
  type EngineCommand,
  hotkeyCommands,
  type SessionView,
} from '../../../common/dictation/keys/hotkey-commands.ts'
import { isListening } from '../../../common/dictation/pill-view.ts'
import { sanitizeForInsert } from '../../../common/dictation/text/insertion-point.ts'
import type { DictationMode, InsertResult, SessionStateName } from '../../../common/dictation/types.ts'
import { inBackground } from '../../basics/in-background.ts'
import { HelperRequests } from '../helper/helper-requests.ts'
import { type DictationState, isOver } from '../session/session-state.ts'
import { ActiveDictation, type Engine } from './active-dictation.ts'
import { FocusedField } from './focused-field.ts'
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

/** Turns hot keys and microphone frames into dictations, one at a time. */
export class DictationController {
  readonly pill: PillState
  readonly #ports: ControllerPorts
  readonly #engine: Engine
  readonly #preRoll: PreRoll
  #active: ActiveDictation | null = null
  #lastState: SessionStateName = 'idle'
  #lastLevelAt = 0
  #lastWarmAt = 0
  #helperClockOffset = Infinity
  #helperFrames = 0

  constructor(ports: ControllerPorts) {
    this.#ports = ports
    this.pill = new PillState(ports.onPill)
    this.#preRoll = new PreRoll(ports.capture)
    this.#engine = {
      ports,
      pill: this.pill,
      field: new FocusedField(ports.settings),
      requests: new HelperRequests(ports.sendToHelper),
    }
  }

  get running(): boolean {
    return this.#active !== null
  }

  configureHelper(): void {
    const { sendToHelper, settings } = this.#ports
    const { enabled, bindings } = settings()
    // the pill's page is the microphone
    sendToHelper({ cmd: 'hotkeyCapture', on: false })
    sendToHelper({ cmd: 'configure', bindings: enabled ? helperBindings(bindings) : [] })
    sendToHelper({ cmd: 'warm', seconds: 0 })
    sendToHelper({ cmd: 'session', active: this.#active?.detached === false })
    sendToHelper({ cmd: 'permissions' })
  }

  onHelperStatus(status: HelperStatus): void {
    if (status === 'starting') return
    if (status === 'ready' || status === 'stopped') this.pill.clearError('reconnecting')
    if (status === 'ready') return this.configureHelper()
    // no key could end it any more
    this.#preRoll.drop()
    this.#active?.run.dispatch({ type: this.#lastState === 'arming' ? 'cancel' : 'finish' })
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
        return this.#onKey(event.evt === 'keyDown' ? 'down' : 'up', event.action)
      }
      case 'armed':
        if (!event.on) this.#preRoll.drop()
        else if (!this.#active && this.#mayStart()) this.#preRoll.start()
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
      case 'context':
        this.#engine.field.context = event
        if (event.secure) this.#keepSecret()
        if (!event.fieldFollows) this.#active?.fieldTold.resolve()
        return
      case 'error':
        if (event.code === 'micUnavailable') this.onMicrophoneFailed()
        return
      default:
        this.#engine.requests.onAnswer(event)
    }
  }

  onFrame(pcm: Buffer, rms?: number, at?: number, late?: number): void {
    const frame = { pcm, rms, at, late, recvAt: Date.now() }
    if (this.#active) this.#feed(this.#active, frame)
    else this.#preRoll.add(frame)
  }

  #feed(active: ActiveDictation, { pcm, rms, at, late, recvAt }: Frame): void {
    const { run, account } = active
    active.frames++
    if (at !== undefined) active.latency.add({ at, recvAt, late }, run.current.keyUpAt)
    if (run.audio(pcm, at) && active.spooled)
      active.spooled = spooling('write', () => account.spool.append(active.id, pcm))
    if (rms !== undefined) this.#onLevel(rms)
    if (Date.now() - active.lastSpeechAt > SILENCE_FINISH_MS) this.finish()
  }

  onMicrophoneFailed(): void {
    // a dictation that follows tries again, and tells
    if (this.#preRoll.drop()) return
    // what was said before it broke is still written down
    if (this.#active?.frames) return this.finish()
    this.cancel()
    this.pill.error('micUnavailable')
  }

  finish(): void {
    this.#active?.run.dispatch({ type: 'finish' })
  }

  cancel(): void {
    this.#active?.run.dispatch({ type: 'cancel' })
  }

  /** The application is ending: the running dictation is recovered from its spool at the next start. */
  interrupt(): void {
    const active = this.#active
    active?.account.spool.release(active.id)
    this.#active = null
  }

  cancelFromPill(): void {
    const active = this.#active
    if (!active || active.detached) this.pill.dismiss()
    else if (this.#view().phase === 'busy') this.#detach(active)
    else this.cancel()
  }

  /** Types a text of the history into whatever has the focus. */
  pasteText(text: string): Promise<InsertResult> {
    return this.#engine.requests.insert(sanitizeForInsert(text))
  }

  #onKey(type: 'down' | 'up', action: BindingAction): void {
    const ports = this.#ports
    if (action === 'pauseRecording' && type === 'down' && ports.isMeetingRecording()) ports.onPauseRecording()
    if (this.#active?.detached && type === 'down') {
      // no pill shows, so this Escape was meant for another program
      if (action === 'cancel') return
      // and the next dictation must not go unrecorded while the last waits for the network
      if (action !== 'pauseRecording') this.#active.run.dispatch({ type: 'postpone' })
    }
    if (type === 'up' && this.#active) {
      this.#active.isKeyDown = false
      this.#active.keyReleased.resolve()
    }
    const styleOf = (of: BindingAction) => bindingOf(ports.settings().bindings, of)?.style ?? 'hold'
    for (const command of hotkeyCommands({ type, action }, this.#view(), styleOf)) this.#obey(command)
  }

  #view(): SessionView {
    if (!this.#active) return { running: false, mode: null, phase: null }
    const state = this.#lastState
    const phase = state === 'arming' || state === 'listening' || state === 'handsFree' ? state : 'busy'
    return { running: true, mode: this.#active.mode, phase }
  }

  #obey(command: EngineCommand): void {
    const active = this.#active
    switch (command.type) {
      case 'press':
      case 'lock': {
        const type = command.type === 'press' ? 'keyDown' : 'lock'
        return active ? active.run.dispatch({ type }) : this.#start(command.mode, type)
      }
      case 'release':
        active?.run.dispatch({ type: 'keyUp' })
        return this.#warmClean(WARM_GAP_MS)
      case 'stop':
        return active?.run.dispatch({ type: this.#lastState === 'handsFree' ? 'keyDown' : 'keyUp' })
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

  #start(mode: DictationMode, type: 'keyDown' | 'lock'): void {
    const ports = this.#ports
    const account = ports.account()
    if (!account || !this.#mayStart()) {
      this.#preRoll.drop()
      ports.sendToHelper({ cmd: 'stopCapture' })
      if (ports.settings().enabled) this.pill.error(account ? 'meetingRecording' : 'signedOut')
      return
    }
    const { since, frames } = this.#preRoll.take()
    const active = new ActiveDictation(mode, since, account, own =>
      sessionHost(this.#engine, own, state => this.#onRunState(own, state)),
    )
    this.#active = active
    this.#engine.field.context = null
    ports.sendToHelper({ cmd: 'context' })
    ports.sendToHelper({ cmd: 'session', active: true })
    if (mode === 'command') active.selection = this.#engine.requests.readSelection()
    active.spooled = spooling('open', () => account.spool.open({ id: active.id, mode, at: active.startedAt }))
    active.loopDelay.enable()
    account.signal.addEventListener('abort', () => this.cancel(), { signal: active.run.signal })
    active.run.dispatch({ type })
    for (const frame of frames) this.#feed(active, frame)
    if (mode !== 'note') this.#warmClean(0)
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
    const previous = this.#lastState
    if (active !== this.#active || state === previous) return
    this.#lastState = state
    if (isListening(state) && !isListening(previous)) this.#ports.onSound('start')
    if (current.outcome === 'cancelled' && isListening(previous)) this.#ports.onSound('cancel')
    if (state === 'finalizing') {
      this.#ports.onSound('stop')
      active.detachTimer = setTimeout(() => this.#giveUpWaiting(active), DETACH_MS)
    }
    this.#showState(active)
    if (isOver(current)) this.#end(active)
  }

  #showState({ run, mode, detached, keepPill }: ActiveDictation): void {
    const { state, outcome, insertVerified: verified } = run.current
    if (detached || (keepPill && outcome === 'inserted')) return
    if (mode === 'note' && outcome === 'inserted') this.pill.notice('noteSaved')
    else this.pill.send({ type: 'session', state, outcome, verified, mode, t: Date.now() })
  }

  #keepSecret(): void {
    const active = this.#active
    if (!active) return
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
    active.detached = true
    clearTimeout(active.detachTimer)
    this.pill.dismiss()
    // an instruction is of no use as a note, and its rewrite must not be typed later
    if (active.mode === 'command' || active.isSecret) return this.cancel()
    // a paste that still waits for a key's release is given up; the text then goes to the notes
    if (this.#lastState === 'inserting') this.#ports.sendToHelper({ cmd: 'cancelInsert' })
    // gives Escape back to the other programs
    this.#ports.sendToHelper({ cmd: 'session', active: false })
  }

  #end(active: ActiveDictation): void {
    const ports = this.#ports
    clearTimeout(active.detachTimer)
    active.loopDelay.disable()
    this.#active = null
    this.#lastState = 'idle'
    ports.sendToHelper({ cmd: 'session', active: false })
    ports.capture.stop()
    if (!active.account.signal.aborted) ports.keys.warm()
    inBackground('dictation', 'a dictation could not be stored', () => settle(this.#engine, active))
  }

  #warmClean(gapMs: number): void {
    if (Date.now() - this.#lastWarmAt < gapMs) return
    this.#lastWarmAt = Date.now()
    this.#ports.api.warm()
  }
}

/** A dictation goes on without its spool. */
function spooling(step: 'open' | 'write', work: () => void): boolean {
  try {
    work()
    return true
  } catch (error) {
    console.warn(`[Dictation] live spool ${step} failed`, error)
    return false
  }
}
