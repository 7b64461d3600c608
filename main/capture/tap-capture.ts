import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { SAMPLE_RATE } from '../../common/sound/pcm.ts'
import { isRecord, parseJson } from '../../common/values.ts'
import { CHUNK_MS, type OpenCapture } from './capture-program.ts'

const START_MS = 5000

/**
 * macOS: the tap program hears all output. Sound comes on its standard output; on the other it tells, a JSON
 * object a line, what it does.
 */
export function tapCapture(program: string): OpenCapture {
  return ({ data, ended }) => {
    const tap = spawn(
      program,
      ['--sample-rate', String(SAMPLE_RATE), '--chunk-duration', String(CHUNK_MS / 1000)],
      { stdio: ['ignore', 'pipe', 'pipe'] },
    )
    let running = false
    const started = new Promise<void>((resolve, reject) => {
      const limit = setTimeout(() => {
        reject(new Error('AudioTee start timed out after 5s — check System Audio Recording permission'))
      }, START_MS)
      const runs = () => {
        running = true
        clearTimeout(limit)
        resolve()
      }
      const fails = (reason: string, error: Error) => {
        clearTimeout(limit)
        if (running) ended(reason)
        else reject(error)
      }
      tap.stdout.once('data', runs)
      createInterface(tap.stderr).on('line', line => {
        if (followLog(line) === 'stream_start') runs()
      })
      tap.on('error', error => fails('error', error))
      tap.on('exit', (code, signal) =>
        fails('unexpected-stop', new Error(`AudioTee ended with ${signal ?? `code ${code}`}`)),
      )
    })
    tap.stdout.on('data', data)
    return { started, stop: () => tap.kill() }
  }
}

/** Returns what kind of message the line is. */
function followLog(line: string): unknown {
  const message = parseJson(line)
  const kind = isRecord(message) ? message.message_type : 'error'
  if (kind === 'error') console.error(`[SystemAudio] tap: ${line}`)
  else if (kind === 'info') console.log(`[SystemAudio] tap: ${line}`)
  const rate = wrongSampleRate(line)
  if (rate) console.error(`[SystemAudio] the tap records at ${rate} Hz, expected ${SAMPLE_RATE}Hz`)
  return kind
}

/** The rate that a log line of the tap names, unless it is the one we asked for. */
export function wrongSampleRate(line: string): number | null {
  const rate = /target_sample_rate\W+([\d.]+)/.exec(line)?.[1]
  return rate && Math.round(Number(rate)) !== SAMPLE_RATE ? Number(rate) : null
}
