import { SAMPLE_RATE } from '../../common/sound/pcm.ts'

/**
 * What is heard comes together here. The microphone and the system sound each have a lane, which is metered; the
 * recording gets both mixed, and the transcript gets them side by side.
 */
export class SoundGraph {
  /** Nothing is played, so no loudspeaker or headset that goes away can stop its clock. */
  readonly context = new AudioContext({
    sampleRate: SAMPLE_RATE,
    sinkId: { type: 'none' },
    // asked for less at a time, a busy computer misses its turn and leaves out what was said then; and as this is
    // just what the transcript gets at a time, no part of that waits for the next turn
    latencyHint: 0.128,
  } as AudioContextOptions)
  readonly lanes = new ChannelMergerNode(this.context, { numberOfInputs: 2 })
  readonly #mix = new MediaStreamAudioDestinationNode(this.context, { channelCount: 1 })
  readonly microphone = this.#lane(0)
  readonly system = this.#lane(1)

  get mix(): MediaStream {
    return this.#mix.stream
  }

  async close(): Promise<void> {
    if (this.context.state !== 'closed') await this.context.close()
  }

  #lane(index: number): AnalyserNode {
    // there are only eight new looks a second, and the bars should fall as soon as it is quiet
    const lane = new AnalyserNode(this.context, { fftSize: 256, smoothingTimeConstant: 0.5 })
    lane.connect(this.#mix)
    lane.connect(this.lanes, 0, index)
    // a lane to which nothing is connected would hold up the samples of both
    const silence = new ConstantSourceNode(this.context, { offset: 0 })
    silence.connect(lane)
    silence.start()
    return lane
  }
}

const bins = new Uint8Array(128)

/** From 0 to 1. */
export function analyserLevel(analyser: AnalyserNode): number {
  analyser.getByteFrequencyData(bins)
  return Math.min(1, bins.reduce((sum, bin) => sum + bin, 0) / bins.length / 128)
}
