import type { RosterEntry } from '../../../common/speakers/diarization.ts'

const MAX_ENTRIES = 40
const NAME_AND_HINT = /^(.+?)\s*(?:—|–|::|:|：| - )\s*(.+)$/

/** One attendee a line: a name, and after a colon or a dash anything that helps to know them. */
export function parseRoster(text: string): RosterEntry[] {
  return text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)
    .slice(0, MAX_ENTRIES)
    .map(line => {
      const [, name, hint] = NAME_AND_HINT.exec(line) ?? []
      return name && hint ? { name, hint } : { name: line }
    })
}
