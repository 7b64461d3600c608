/*
 * Connects the bridge's speech events to the meeting store, and hands finished lines and speaker
 * names on to the copy on disk. A recognised line first gets its speaker and lane from the mapper,
 * then enters the store, and goes from there to the copy if a meeting id is set. The mapper lives
 * as long as one set of subscriptions, so its numbering starts anew with each setup. Setup has to
 * come before the start of recognition, or the first events find no listener.
 */
import type { Utterance } from '../../common/meeting.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { currentLaneEnergyRing, laneVote, newestLaneFrameTime } from '../capture/levels/lane-energy.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import type { TextKey } from '../texts/dictionary.ts'
import { failureReason } from '../texts/refusal.ts'
import { translateNow } from '../texts/translate.ts'
import { LiveLaneMapper } from './lane-mapper.ts'

/** Fewer words are too little to tell a language by. */
const MIN_LANGUAGE_WORDS = 3

const store = useMeetingStore.getState
let subscriptions: Array<() => void> = []

/** Takes what is recognised into the page store, and a copy of each line to where a crash can't reach it. */
export function setupTranscriptListeners(): void {
  // Without this a second setup would leave the old listeners running, and each line would be
  // taken twice.
  cleanupTranscriptListeners()
  const pellwyn = bridge()
  if (!pellwyn) return
  const { files, stt, audioTemp } = pellwyn
  const lanes = new LiveLaneMapper((from, to) => store().moveSpeakerLines(from, to))

  subscriptions = [
    stt.onTranscript(({ type, utterance }) => {
      if (type === 'transcript' && utterance) takeLine(onItsLane(lanes, utterance))
    }),
    stt.onSpeakerEngine(({ state }) => {
      lanes.modelLabels = state === 'on'
    }),
    stt.onTranslation(translation => {
      // The store needs the translation first, because the line is read back from it below. An
      // answer in a language that is no longer the target adds nothing to the copy.
      store().applyTranslation(translation)
      const line = finalLine(translation.id)
      if (translation.lang === store().translationTarget && line?.translation) keepLine(line)
    }),
    stt.onTranslationFailed(failure => store().setTranslationProblem(failureReason(failure))),
    stt.onTranslationTarget(({ target }) => store().setTranslationTarget(target)),
    stt.onStatus(status => {
      store().setSttConnected(status.connected)
      // the backup engine, which may write until the next connection, counts for itself too
      lanes.startSession()
      // 1000 is an ordinary end
      if (!status.connected && status.code !== 1000) {
        console.warn(
          `[STT] Disconnected (code ${status.code ?? 'unknown'}, reason: ${status.reason || 'none'})`,
        )
      }
    }),
    stt.onError(({ message }) => console.error('[STT] Error:', message)),
    stt.onFatal(({ code, reason, problem }) => {
      console.error('[STT] Fatal:', code, reason)
      if (problem) notice('liveText.refused', { problem })
      else notice('liveText.paused')
    }),
    stt.onResumed(() => notice('liveText.resumed')),
    stt.onAudioDropped(() => {
      console.warn('[STT] Audio buffer overflow — transcript may have a gap')
      notice('liveText.gap')
    }),
    audioTemp.onFailed(() => notice('capture.diskFull')),
    useMeetingStore.subscribe(({ meetingId, speakers }, before) => {
      // Compares by reference, so a store change that keeps the same speakers array writes
      // nothing.
      if (meetingId && speakers !== before.speakers) files.keepPartialSpeakers(meetingId, speakers)
    }),
  ]
}

export function cleanupTranscriptListeners(): void {
  for (const end of subscriptions) end()
  subscriptions = []
  store().setSttConnected(false)
}

function takeLine(line: Utterance): void {
  const { meetingId, addLanguage, addUtterance, updateInterimUtterance } = store()
  if (!line.is_final) {
    updateInterimUtterance(line)
    if (meetingId) bridge()?.files.writeLiveInterim(meetingId, line)
    return
  }
  // A line of two words leaves the languages as they are; one of three adds its own.
  if (line.language && line.words.length >= MIN_LANGUAGE_WORDS) addLanguage(line.language)
  addUtterance(line)
  // the store's line has what the user corrected in an earlier version
  keepLine(finalLine(line.id) ?? line)
}

function keepLine(line: Utterance): void {
  const { meetingId } = store()
  if (meetingId) bridge()?.files.appendPartialUtterance(meetingId, line)
}

function finalLine(id: string): Utterance | undefined {
  return store().utterances.findLast(line => line.is_final && line.id === id)
}

/**
 * An empty text takes back a guess, so it is handled before either way of numbering could give it
 * a speaker. Without a ring there is nothing to vote on, and the line keeps the recogniser's
 * number.
 */
function onItsLane(lanes: LiveLaneMapper, line: Utterance): Utterance {
  const { inPerson, expectedSpeakers } = store()
  const ring = currentLaneEnergyRing()
  if (!line.text) return lanes.takeBack(line)
  if (inPerson) return lanes.mapInRoom(line, expectedSpeakers)
  if (!ring) return line
  lanes.checkClock(line.start, newestLaneFrameTime(ring))
  // Only a vote of exactly 0 means the microphone; every other result counts as the computer's
  // lane.
  return lanes.map(line, laneVote(ring, line.start, line.end) === 0 ? 0 : 1)
}

function notice(text: TextKey, facts?: Record<string, string>): void {
  store().setNotice(translateNow(text, facts))
}
