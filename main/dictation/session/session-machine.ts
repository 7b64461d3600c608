// One dictation, from the key press to the inserted text. No clock, no timer, no input or output: events carry
// their time, and deadlines go out as "wakeAt" and come back as "tick".

import { isListening } from '../../../common/dictation/pill-view.ts'
import type { SessionHost } from '../controller/session-host.ts'
import {
  type DictationState,
  foldSttTokens,
  isOver,
  nextWake,
  type SessionEffect,
  type SessionEvent,
  sessionDeadlines,
} from './session-state.ts'
import { SessionSteps } from './session-steps.ts'

/**
 * Takes one event to the next state and the effects to run, in order. A session that is over
 * ignores everything, and an idle one reacts only to keyDown or lock. Other events pass through
 * all three handlers, whose event types don't overlap, so at most one of them acts.
 */
export function reduceSession(
  state: DictationState,
  event: SessionEvent,
  host: SessionHost,
): { state: DictationState; effects: SessionEffect[] } {
  const begins = event.type === 'keyDown' || event.type === 'lock'
  if (isOver(state) || (state.state === 'idle' && !begins)) return { state, effects: [] }

  const steps = new SessionSteps(state, event.t, host)
  if (event.type === 'tick') onTick(steps, event.t)
  else for (const handle of [onKey, onSpeech, onResult]) handle(steps, event)

  const wake = nextWake(steps.state)
  // Sent only when the nearest deadline has changed, as the timer for the old one is still
  // running. If no deadline is left, that timer isn't cancelled: its tick finds nothing reached.
  if (wake !== null && wake !== nextWake(state)) steps.effects.push({ type: 'wakeAt', t: wake })
  return steps
}

function onKey(steps: SessionSteps, { type, t }: SessionEvent): void {
  const { state, keyHeld } = steps.state
  switch (type) {
    case 'lock':
      if (state === 'idle') steps.begin()
      // Tests the state from before begin, so a lock from idle starts the session and goes
      // hands-free in one step.
      if (state === 'idle' || state === 'arming' || state === 'listening') steps.goHandsFree(false)
      return
    case 'keyDown':
      // A second press during arming goes hands-free only after a release; a repeated keyDown
      // while the key is held does nothing.
      if (state === 'idle') steps.begin()
      else if (state === 'arming' && !keyHeld) steps.goHandsFree(true)
      else if (state === 'handsFree') steps.stopListening()
      return
    case 'keyUp':
      // A release before the hold deadline may be half of a double tap, so the session stays in
      // arming. Pressed at 0 and released at 120, it waits until 470 for a second press and is
      // then ignored.
      if (state === 'arming' && keyHeld) steps.set({ keyHeld: false, tapUpAt: t })
      else if (state === 'listening') steps.stopListening()
      else if (state === 'handsFree') steps.set({ keyHeld: false })
      return
    case 'finish':
      if (state === 'arming') steps.listen()
      // Reads the state anew, because listen may just have changed it.
      if (isListening(steps.state.state)) steps.stopListening()
      return
    case 'discard':
      // Once listening has ended, a discard has no effect.
      if (state === 'arming' || isListening(state)) steps.ignore()
      return
    case 'cancel':
      steps.cancel()
  }
}

function onSpeech(steps: SessionSteps, event: SessionEvent): void {
  const s = steps.state
  const finalizing = s.state === 'finalizing'
  switch (event.type) {
    case 'audio':
      if (!s.capturing) return
      steps.set({
        stamped: s.stamped || event.at !== undefined,
        bufferedBytes: s.bufferedBytes + event.bytes,
      })
      return steps.flushAudio()
    case 'captureDrained':
      if (finalizing && s.draining) steps.endCapture()
      return
    case 'socketOpen':
      // An open from an earlier attempt, or after the connect deadline gave up on it, must not
      // count for the current one.
      if (event.attempt !== s.attempt || s.socket !== 'opening') return
      steps.set({
        socket: 'open',
        firstSocketOpenAt: s.firstSocketOpenAt ?? event.t,
      })
      // a press that turns out to be a tap never reaches the service
      if (s.state !== 'arming') steps.configure()
      return
    case 'socketClosed':
      if (event.attempt !== s.attempt || (s.socket !== 'open' && s.socket !== 'opening')) return
      // A clean close after the end was sent completes the text, even without a "finished" reply.
      // With no text yet, or any other close, the audio needs another try.
      return finalizing && s.endSent && event.clean && s.finalText.trim()
        ? steps.finishText(s.finalText, s.languages)
        : steps.retry()
    case 'tokens':
      // Once the text is finished it must not grow, and tokens before the configuration was sent
      // are not counted.
      if (s.finishedAt === null && s.configured) steps.set(foldSttTokens(s, event.tokens))
      return
    case 'finished':
      // Acts once: a repeated "finished" is ignored, and so is one that arrives after the
      // transcription route has taken over.
      if (finalizing && s.endSent && !s.asyncFallback && s.finishedAt === null)
        steps.finishText(s.finalText, s.languages)
      return
    case 'turn':
      if (finalizing) steps.write()
      return
    case 'asyncResult':
    case 'asyncFailed':
      // Accepts one answer for each request, and only while the session still waits for it.
      if (!finalizing || !s.asyncInFlight) return
      steps.set({ asyncInFlight: false })
      if (event.type === 'asyncResult') return steps.finishText(event.text, event.languages)
      steps.fail()
  }
}

function onResult(steps: SessionSteps, event: SessionEvent): void {
  const { state } = steps.state
  // An answer that comes after the cleaning deadline finds another state and changes nothing, so
  // the text isn't inserted twice.
  if (state === 'cleaning' && event.type === 'cleaned') {
    steps.set({ llmUsed: true, cleanEndAt: event.t })
    steps.insert(event.text)
  } else if (state === 'cleaning' && event.type === 'cleanFailed') steps.insert()
  else if (state !== 'inserting') return
  else if (event.type === 'insertWritten') steps.set({ insertText: event.text, insertStartAt: event.t })
  else if (event.type === 'inserted') {
    // Null when the event doesn't say whether the insert was verified.
    steps.set({ insertVerified: event.verified ?? null })
    steps.end('done', 'inserted')
  } else if (event.type === 'insertFailed' && event.reason === 'notInserted') {
    // This reason ends the session with its own outcome; any other failure sends the text to the
    // notes.
    steps.set({ insertVerified: false })
    steps.end('done', 'notInserted')
  } else if (event.type === 'insertFailed') steps.saveToNotes(event.reason)
}

function onTick(steps: SessionSteps, t: number): void {
  // Computed once, before any step below changes the state, so a deadline that such a step creates
  // waits for its own tick.
  const deadlines = sessionDeadlines(steps.state)
  // A deadline that doesn't apply is null and counts as infinitely far away.
  const reached = (name: keyof typeof deadlines) => t >= (deadlines[name] ?? Infinity)
  const giveUpSocket = () => {
    steps.closeSocket()
    steps.retry()
  }
  if (reached('drain')) steps.endCapture()
  if (reached('connect')) giveUpSocket()
  if (reached('hold')) steps.listen()
  // No second press came in time, so the press is dropped and no later check applies.
  if (reached('tap')) return steps.ignore()
  // Counted from the key press, not from the start of listening: 1,500,000 ms are 25 minutes. What
  // was said until then is still processed.
  if (reached('max')) {
    steps.notice('maxLength')
    steps.stopListening()
  }
  if (reached('finalize')) giveUpSocket()
  // Goes on without the model's text, just as after a failed cleaning.
  if (reached('clean')) steps.insert()
}
