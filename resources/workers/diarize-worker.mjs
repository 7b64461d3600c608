import { serveRequests } from './serve-requests.mjs'

/** Building one loads both models, so it is kept and only its clustering changes. */
let diarizer

serveRequests((sherpa, samples, { numSpeakers, segmentationPath, embeddingPath }) => {
  const clustering = { numClusters: numSpeakers > 0 ? numSpeakers : -1, threshold: 0.8 }
  diarizer ??= new sherpa.OfflineSpeakerDiarization({
    segmentation: { pyannote: { model: segmentationPath } },
    embedding: { model: embeddingPath },
    clustering,
    minDurationOn: 0.2,
    minDurationOff: 0.3,
  })
  diarizer.setConfig({ clustering })
  return { segments: diarizer.process(samples).map(({ start, end, speaker }) => ({ start, end, speaker })) }
})
