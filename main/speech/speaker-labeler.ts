import type { Utterance } from '../../common/meeting.ts'
import type { AudioBatch } from '../../common/sound/pcm.ts'

export type EngineState = 'off' | 'starting' | 'on' | 'failed'

/** Gives live lines their speakers. Implemented in `main/speakers`, which builds on this folder. */
export interface SpeakerLabeler {
  prewarm(reason: string): Promise<void>
  feed(batch: AudioBatch): void
  start(listener: LabelListener): LabelSession
}

export interface LabelListener {
  line: (line: Utterance) => void
  state: (state: EngineState) => void
}

/** One meeting's lines go in here, and come out at the listener. */
export interface LabelSession {
  push(line: Utterance): void
  stop(): Promise<void>
  abandon(): void
}
