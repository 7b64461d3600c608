import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import type { TextKey } from '../../texts/dictionary.ts'
import type { Translate } from '../../texts/language.tsx'

/** The first that matches wins. */
const changeTexts: Array<[pattern: RegExp, text: TextKey]> = [
  [/^Read (?<title>.+): (?<memories>\d+) memories, (?<review>\d+) for review$/s, 'memory.hub.changeRead'],
  [/^Unlinked (?<name>.+) from (?<count>\d+) meetings$/s, 'memory.hub.changeUnlinkedMeetings'],
  [/^Removed memory derived from a deleted meeting$/, 'memory.hub.changePurged'],
  [/^Linked (?<name>.+)$/s, 'memory.hub.changeLinked'],
  [/^Unlinked (?<name>.+)$/s, 'memory.hub.changeUnlinked'],
]

/** The audit log is written in English; its usual entries are translated. */
export function hubChangeText(summary: string, t: Translate): string {
  const known = changeTexts.find(([pattern]) => pattern.test(summary))
  return known ? t(known[1], known[0].exec(summary)?.groups) : summary
}

/** Who owes whom, when a commitment is between the user and its subject. */
export function counterpartText({ subjectId, ownerId, counterpartyId }: MemoryItem): TextKey | null {
  if (subjectId === SELF_ID) return null
  if (ownerId === SELF_ID) return !counterpartyId || counterpartyId === subjectId ? 'memory.hub.youOwe' : null
  return ownerId === subjectId ? 'memory.hub.theyOwe' : null
}
