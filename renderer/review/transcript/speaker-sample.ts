/*
 * Plays four seconds of the open meeting's recording, starting where one speaker talks longest,
 * and stops the sample before it.
 */
import { localFileAddress } from '../../bridge/local-file.ts'
import { useReview } from '../reviewed-meeting.ts'

const SAMPLE_MS = 4000
let playing: HTMLAudioElement | undefined

/** Plays the beginning of the longest line that the speaker has. */
export function playSpeakerSample(speakerId: number): void {
  const { meeting } = useReview.getState()
  const lines = meeting?.utterances.filter(line => line.speaker_id === speakerId) ?? []
  // Lengths sort in descending order: 3 to 5 and 10 to 18 give 2 and 8, so the second wins.
  const [longest] = lines.toSorted((a, b) => b.end - b.start - (a.end - a.start))
  if (!meeting?.audio_path || !longest) return
  playing?.pause()
  const player = new Audio(localFileAddress(meeting.audio_path))
  playing = player
  player.currentTime = longest.start
  player.play().catch(() => {})
  // The timer holds its own player, so an earlier sample's timer can't cut a later one short.
  setTimeout(() => player.pause(), SAMPLE_MS)
}
