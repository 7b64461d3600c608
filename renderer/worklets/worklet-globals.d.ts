// The audio thread's own globals, which no library of types declares.
declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
/** The number of the block's first sample. */
declare const currentFrame: number
declare function registerProcessor(
  name: string,
  processor: new (options: { processorOptions: { bufferSamples: number } }) => AudioWorkletProcessor,
): void
