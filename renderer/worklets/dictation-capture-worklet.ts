import { FrameCutter } from '../../common/dictation/audio.ts'

/** "sink" hands over a port to the main process; "reset" drops what the last dictation left of a frame. */
type DictationCaptureCommand = { type: 'sink'; port: MessagePort } | { type: 'reset' }

class DictationCapture extends AudioWorkletProcessor {
  #cutter = new FrameCutter()
  #sink = this.port

  constructor() {
    super()
    this.port.onmessage = ({ data }: MessageEvent<DictationCaptureCommand>) => {
      if (data.type === 'sink') this.#sink = data.port
      else this.#cutter = new FrameCutter()
    }
  }

  process(inputs: Float32Array[][]): true {
    const samples = inputs[0]?.[0]
    if (samples) for (const frame of this.#cutter.push(samples, Date.now())) this.#sink.postMessage(frame)
    return true
  }
}

registerProcessor('dictation-capture', DictationCapture)
