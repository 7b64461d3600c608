import { bridge } from '../bridge/pellwyn.ts'
import processorAddress from '../worklets/capture-processor.ts?worker&url'
import type { InterleaverCommand, InterleaverMessage } from '../worklets/pcm-interleaver.ts'
import { dropLaneEnergyRing, recordLaneEnergy, startLaneEnergyRing } from './levels/lane-energy.ts'
import { stampSpeech } from './levels/speech-clock.ts'
import type { SoundGraph } from './sound-graph.ts'

/** Samples of each lane since the start, and how often the lanes had lost step. */
interface LaneCounts {
  mic: number
  sys: number
  desync: number
}

const COUNTS_MS = 300

/** The way of both lanes from the audio thread to live transcription. */
export class LaneStream {
  isPaused = false
  readonly #graph: SoundGraph
  readonly #onBatch: (batch: Int16Array) => void
  #processor: AudioWorkletNode | null = null
  #counts: LaneCounts = { mic: 0, sys: 0, desync: 0 }
  #waiting: Array<(counts: LaneCounts) => void> = []

  /** `onBatch` gets every batch that is sent. */
  constructor(graph: SoundGraph, onBatch: (batch: Int16Array) => void) {
    this.#graph = graph
    this.#onBatch = onBatch
  }

  async load(): Promise<void> {
    await this.#graph.context.audioWorklet.addModule(processorAddress)
  }

  start(): void {
    const { context, lanes } = this.#graph
    startLaneEnergyRing(context.sampleRate)
    this.#processor = new AudioWorkletNode(context, 'pcm-interleaver', { outputChannelCount: [1] })
    this.#processor.port.onmessage = ({ data }) => this.#onMessage(data)
    // it adds nothing to the sound, but only what leads to the end of the graph is run
    lanes.connect(this.#processor).connect(context.destination)
  }

  close(): void {
    if (this.#processor) {
      this.#processor.port.onmessage = null
      this.#graph.lanes.disconnect(this.#processor)
      this.#processor.disconnect()
      this.#processor = null
    }
    this.#resolveCounts()
    dropLaneEnergyRing()
  }

  /** Without an answer of the audio thread, the last known counts. */
  requestLaneCounts(cmd: InterleaverCommand): Promise<LaneCounts> {
    return new Promise(resolve => {
      if (!this.#processor) return resolve(this.#counts)
      this.#waiting.push(resolve)
      this.#processor.port.postMessage({ cmd })
      setTimeout(() => resolve(this.#counts), COUNTS_MS)
    })
  }

  /** Changes a device and logs whether both lanes kept step meanwhile. */
  async checkLaneIntegrity(label: string, change: () => Promise<void>): Promise<void> {
    const before = await this.requestLaneCounts('report')
    try {
      await change()
    } finally {
      const after = await this.requestLaneCounts('reset')
      const mic = after.mic - before.mic
      const sys = after.sys - before.sys
      const desync = after.desync - before.desync
      const facts = `[Lanes] ${label}: mic +${mic}, system +${sys}${desync > 0 ? `, desync +${desync}` : ''}`
      if (mic === sys && desync === 0) console.info(`${facts}, ALIGNED (mic=lane0, system=lane1)`)
      else console.warn(`${facts}, REALIGNED`)
    }
  }

  #onMessage(message: InterleaverMessage): void {
    if (message instanceof ArrayBuffer) {
      if (this.isPaused) return
      const batch = new Int16Array(message)
      bridge()?.stt.sendAudio(message)
      stampSpeech(batch)
      recordLaneEnergy(batch)
      this.#onBatch(batch)
      return
    }
    const { micCount: mic, sysCount: sys, desyncCount: desync } = message
    this.#counts = { mic, sys, desync }
    if (message.type === 'counts') this.#resolveCounts()
    else console.warn(`[Lanes] lost step: mic ${message.micLen} samples, system ${message.sysLen}`)
  }

  #resolveCounts(): void {
    for (const resolve of this.#waiting.splice(0)) resolve(this.#counts)
  }
}
