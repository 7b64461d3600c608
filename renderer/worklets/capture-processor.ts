import { PCMInterleaver } from './pcm-interleaver.ts'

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
