import { DICTATION_SAMPLE_RATE, FrameCutter } from '../../common/dictation/audio.ts'

/** "sink" hands over a port to the main process; "reset" drops what the last dictation left of a frame. */
type DictationCaptureCommand = { type: 'sink'; port: MessagePort } | { type: 'reset' }

class DictationCapture extends AudioWorkletProcessor {
  #cutter = new FrameCutter()
  #sink = this.port
  readonly #bufferSamples: number

  constructor({ processorOptions }: { processorOptions: { bufferSamples: number } }) {
    super()
    this.#bufferSamples = processorOptions.bufferSamples
    this.port.onmessage = ({ data }: MessageEvent<DictationCaptureCommand>) => {
      if (data.type === 'sink') this.#sink = data.port
      else this.#cutter = new FrameCutter()
    }
  }

  process(inputs: Float32Array[][]): true {
    const samples = inputs[0]?.[0]
    if (!samples) return true
    // a whole buffer is handed over at once, and only its end is as new as the clock says
    const newer = this.#bufferSamples - (currentFrame % this.#bufferSamples) - samples.length
    const capturedAt = Date.now() - (newer / DICTATION_SAMPLE_RATE) * 1000
    for (const frame of this.#cutter.push(samples, capturedAt)) this.#sink.postMessage(frame)
    return true
  }
}

registerProcessor('dictation-capture', DictationCapture)
