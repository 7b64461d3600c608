import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { startWordlessRecogniser } from '../no-words.ts'
import { BYTES_PER_MS, type Heard, type Recogniser } from '../recognition.ts'

/** Recognises English speech where PocketSphinx is installed. `lost` tells that it broke down in the middle. */
export function startPocketSphinx(report: (heard: Heard) => void, lost: () => void): Recogniser {
  const child = spawn(process.execPath, [join(import.meta.dirname, 'program.ts')], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  let receivedMs = 0
  let hasWorked = false
  let isEnding = false
  let substitute: Recogniser | undefined

  createInterface({ input: child.stdout }).on('line', line => {
    hasWorked = true
    report(JSON.parse(line))
  })
  child.on('error', error => console.error('[Speech]', error.message))
  child.stdin.on('error', () => {}) // it ended before it read everything; "close" deals with that
  // a program that can't even start must not take the other services with it
  const closed = once(child, 'close').catch(() => {})
  const ended = closed.then(() => {
    if (!hasWorked) substitute = startWordlessRecogniser(report, receivedMs)
    else if (!isEnding) lost()
  })

  return {
    feed: sound => {
      receivedMs += sound.length / BYTES_PER_MS
      if (substitute) substitute.feed(sound)
      else child.stdin.write(sound)
    },
    finish: () => {
      isEnding = true
      child.stdin.end()
      return ended
    },
    close: () => {
      isEnding = true
      child.kill()
    },
  }
}
