import type { TextKey } from '../texts/dictionary.ts'

/** Devices change hands within this time, and then nothing is wrong. */
const SETTLED_MS = 4000

/** What is wrong with each side at this moment; null where its sound arrives. */
export interface SoundSides {
  microphone: 'neverOpened' | 'gone' | 'silent' | 'muted' | null
  system: 'neverHeard' | 'gone' | null
}

const OF_MICROPHONE = {
  neverOpened: 'capture.micUnavailable',
  gone: 'capture.micDisconnected',
  silent: 'capture.micSilent',
  muted: null,
} as const
const OF_SYSTEM = {
  neverHeard: 'capture.systemAudioUnavailable',
  gone: 'capture.systemAudioStopped',
} as const

/** What the user is told about the sound that is missing: each text also says what is still recorded. */
export function soundProblem({ microphone, system }: SoundSides): TextKey | null {
  if (microphone && system) return 'capture.nothingRecorded'
  if (microphone) return OF_MICROPHONE[microphone]
  return system && OF_SYSTEM[system]
}

/** Tells a problem once it lasts, and its end at once. */
export class ProblemWatch {
  readonly #tell: (problem: TextKey | null) => void
  #current: TextKey | null = null
  #sinceMs = 0
  #isTold = true

  constructor(tell: (problem: TextKey | null) => void) {
    this.#tell = tell
  }

  look(problem: TextKey | null, nowMs: number): void {
    if (problem !== this.#current) {
      if (this.#isTold && this.#current) this.#tell(null)
      this.#current = problem
      this.#sinceMs = nowMs
      this.#isTold = problem === null
    }
    if (this.#isTold || nowMs - this.#sinceMs < SETTLED_MS) return
    this.#isTold = true
    this.#tell(problem)
  }
}
