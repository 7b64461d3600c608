import { BYTES_PER_MS, type Heard, type Recogniser } from './recognition.ts'

/** Only tells that the sound arrives, so that a recording goes on where nobody can write it down. */
export function startWordlessRecogniser(report: (heard: Heard) => void, sinceMs = 0): Recogniser {
  let heardMs = sinceMs
  return {
    feed: sound => {
      heardMs += sound.length / BYTES_PER_MS
      report({ tokens: [], heardMs, settledMs: heardMs })
    },
    finish: async () => {},
    close: () => {},
  }
}
