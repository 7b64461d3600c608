import { DICTATION_PORT_MESSAGE } from '../../../bridge/dictation.ts'
import { type CaptureFrame, DICTATION_SAMPLE_RATE, FrameCutter } from '../../../common/dictation/audio.ts'
import dictationWorkletUrl from '../../worklets/dictation-capture-worklet.ts?worker&url'

export interface CaptureSink {
  audio: (pcm: Uint8Array, rms: number, meta: { at: number; ctx: number }) => void
  failed: (errorName: string) => void
  openPort: () => void
}

/** Cuts what is connected to `input` into frames for the main process. It rests between dictations. */
export interface CaptureGraph {
  context: AudioContext
  input: AudioNode
  mode: 'worklet-direct' | 'worklet' | 'script'
  /** Drops what the last dictation left of a frame. */
  reset: () => void
}

const PORT_TIMEOUT_MS = 1000
const SCRIPT_BUFFER = 1024
/** Asked for less at a time, a busy computer misses its turn and leaves out what was said then. */
const BUFFER_SECONDS = 0.096

const forceScriptCapture = () => new URLSearchParams(location.search).get('capture') === 'script'

export async function buildCaptureGraph(sink: CaptureSink): Promise<CaptureGraph> {
  const context = new AudioContext({
    sampleRate: DICTATION_SAMPLE_RATE,
    // nothing is played, and a loudspeaker that starts slowly would swallow the first words
    sinkId: { type: 'none' },
    latencyHint: BUFFER_SECONDS,
  } as AudioContextOptions)
  await context.suspend()
  const worklet = forceScriptCapture() ? null : await workletGraph(context, sink).catch(() => null)
  const graph = worklet ?? scriptGraph(context, sink)
  // only what leads to the output is run
  graph.input.connect(new GainNode(context, { gain: 0 })).connect(context.destination)
  return graph
}

async function workletGraph(context: AudioContext, sink: CaptureSink): Promise<CaptureGraph> {
  await context.audioWorklet.addModule(dictationWorkletUrl)
  const input = new AudioWorkletNode(context, 'dictation-capture', {
    channelCount: 1,
    channelCountMode: 'explicit',
    outputChannelCount: [1],
    processorOptions: { bufferSamples: Math.round(context.baseLatency * DICTATION_SAMPLE_RATE) },
  })
  input.port.onmessage = ({ data }: MessageEvent<CaptureFrame>) =>
    sink.audio(data.pcm, data.rms, { at: data.at, ctx: 0 })
  const port = await waitForDictationPort(sink.openPort)
  if (port) input.port.postMessage({ type: 'sink', port }, [port])
  return {
    context,
    input,
    mode: port ? 'worklet-direct' : 'worklet',
    reset: () => input.port.postMessage({ type: 'reset' }),
  }
}

function scriptGraph(context: AudioContext, sink: CaptureSink): CaptureGraph {
  let cutter = new FrameCutter()
  const input = context.createScriptProcessor(SCRIPT_BUFFER, 1, 1)
  input.onaudioprocess = ({ inputBuffer, playbackTime }) => {
    const ctx = (context.currentTime - playbackTime) * 1000
    for (const { pcm, rms, at } of cutter.push(inputBuffer.getChannelData(0), Date.now()))
      sink.audio(pcm, rms, { at, ctx })
  }
  const reset = () => {
    cutter = new FrameCutter()
  }
  return { context, input, mode: 'script', reset }
}

function waitForDictationPort(request: () => void): Promise<MessagePort | null> {
  const { promise, resolve } = Promise.withResolvers<MessagePort | null>()
  const onMessage = ({ source, data, ports: [port] }: MessageEvent) => {
    if (source === window && data?.type === DICTATION_PORT_MESSAGE && port) resolve(port)
  }
  window.addEventListener('message', onMessage)
  const timer = setTimeout(resolve, PORT_TIMEOUT_MS, null)
  request()
  return promise.finally(() => {
    clearTimeout(timer)
    window.removeEventListener('message', onMessage)
  })
}
