import { setImmediate } from 'node:timers/promises'
import type { MeetingsProvider } from '../../main/memory/context/context.ts'
import { addDays } from '../../main/memory/db/times.ts'
import { indexEntryOf, meetingDataOf, TEST_NOW, type TestMeeting } from './memory.ts'

const SYLLABLES = ['ka', 'lo', 'mi', 'nu', 'ra', 'to', 'vi', 'zo', 'pa', 'du']
/** Kept, so that making up a meeting is no pause of its own in a bench. */
const words: string[] = []

export const PEOPLE = Array.from(
  { length: 200 },
  (_, i) => `${capitalised(word(5_000 + i))} ${capitalised(word(9_000 + i))}`,
)

function capitalised(text: string): string {
  return text[0]!.toUpperCase() + text.slice(1)
}

/** A made-up word; the lower its rank, the more often it is said. */
export function word(rank: number): string {
  words[rank] ??= [...String(rank + 10)].map(digit => SYLLABLES[Number(digit)]).join('')
  return words[rank]
}

/** Always the same meeting for a number: 150 words a minute, their frequencies as in real speech. */
export function generatedMeeting(number: number, minutes: number): TestMeeting {
  let seed = number * 7_919 + 1
  const random = () => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed / 2_147_483_647
  }
  const speakers = ['Me', ...[1, 2, 3].map(i => PEOPLE[(number * 3 + i) % PEOPLE.length]!)]
  return {
    id: `meeting-${number}`,
    date: addDays(TEST_NOW, -number / 2),
    lines: Array.from({ length: minutes * 6 }, () => [
      speakers[Math.floor(random() * speakers.length)]!,
      Array.from({ length: 25 }, () => word(Math.floor(4_000 ** random()))).join(' '),
    ]),
  }
}

/** A library that makes each meeting when it is asked for. */
export function generatedLibrary(count: number, minutes: number): MeetingsProvider {
  const entries = Array.from({ length: count }, (_, i) => indexEntryOf(meetingDataOf(generatedMeeting(i, 0))))
  return {
    list: async () => entries,
    // a later turn of the event loop, as from a disk
    get: id => setImmediate(meetingDataOf(generatedMeeting(Number(id.split('-')[1]), minutes))),
  }
}
