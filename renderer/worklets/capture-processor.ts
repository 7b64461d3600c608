import { PCMInterleaver } from './pcm-interleaver.ts'

// the audio thread's own globals, which no library of types declares
declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void

registerProcessor(
  'pcm-interleaver',
  class extends AudioWorkletProcessor {
    readonly #interleaver = new PCMInterleaver((message, transfer = []) =>
      this.port.postMessage(message, transfer),
    )

    constructor() {
      super()
      this.port.onmessage = ({ data }) => this.#interleaver.command(data)
    }

    process(inputs: Float32Array[][]): true {
      return this.#interleaver.process(inputs)
    }
  },
)
