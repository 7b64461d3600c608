/*
 * Turns a request's samples into a speaker embedding, or null while the extractor isn't ready.
 */
import { serveRequests } from './serve-requests.mjs'

/**
 * Kept after the first request, whose `modelPath` then holds for later ones.
 */
let extractor

serveRequests((sherpa, samples, { sampleRate, modelPath }) => {
  extractor ??= new sherpa.SpeakerEmbeddingExtractor({ model: modelPath, numThreads: 1 })
  const stream = extractor.createStream()
  stream.acceptWaveform({ samples, sampleRate })
  stream.inputFinished()
  return { embedding: extractor.isReady(stream) ? [...extractor.compute(stream)] : null }
})
