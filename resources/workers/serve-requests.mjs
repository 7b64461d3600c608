import { readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'

/**
 * Answers each request of the main process with what `compute` makes of its staged audio. A wrong model file can
 * kill the process that loads it, which is why only these workers do.
 */
export function serveRequests(compute) {
  process.on('message', request => {
    try {
      const bytes = readFileSync(request.filePath)
      // at once, so that no audio stays behind if the application crashes
      rmSync(request.filePath)
      const samples = new Float32Array(bytes.buffer, bytes.byteOffset, bytes.length / 4)
      const sherpa = createRequire(import.meta.url)(request.sherpaModulePath)
      process.send({ id: request.id, ...compute(sherpa, samples, request) })
    } catch (error) {
      process.send({ id: request.id, error: error.message })
    }
  })
}
