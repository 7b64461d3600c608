import { setTimeout as sleep } from 'node:timers/promises'
import type { Field } from './field.ts'

const PASTE_SETTLES_MS = 250
const LOOK_EVERY_MS = 500
const WATCH_MS = 30_000
/** A correction is over when the text has stood still this long. */
const QUIET_MS = 3000
const MAX_CHARS = 2000

/** What the user made of the text that was just pasted before the caret; null when it stayed as it was. */
export async function watchEdits(field: Field, pasted: string, signal: AbortSignal): Promise<string | null> {
  let latest = pasted
  try {
    await sleep(PASTE_SETTLES_MS)
    const end = await field.caret()
    const start = end - [...pasted].length
    const tail = (await field.length()) - end
    if (pasted.length > MAX_CHARS || (await field.text(start, end)) !== pasted) return null

    for (let until = Date.now() + WATCH_MS; Date.now() < until; ) {
      await sleep(LOOK_EVERY_MS, null, { signal })
      const text = await field.text(start, Math.min((await field.length()) - tail, start + MAX_CHARS))
      // a message that was sent leaves an empty field
      if (!text.trim()) break
      if (text !== latest) until = Date.now() + QUIET_MS
      latest = text
    }
  } catch {
    // the field is gone, or the next dictation began
  }
  return latest === pasted ? null : latest
}
