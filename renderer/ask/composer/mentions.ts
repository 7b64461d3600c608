import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { UNSPACED } from '../../../common/scripts.ts'
import { MENTION_SIGN } from '../../kit/behaviour/mention-sign.ts'
import { createPersonOption } from '../../palette/create-person.ts'
import { type PaletteItem, rankPaletteItems } from '../../palette/ranking.ts'

/** The "@name" around the caret. Positions count UTF-16 code units. */
interface MentionToken {
  at: number
  start: number
  end: number
  /** From `start` to the caret. */
  query: string
  token: string
}

export interface MentionInsertion {
  text: string
  caret: number
}

export interface MentionCandidate {
  kind: 'existing' | 'create'
  name: string
}

/**
 * Spaces are not in the class, so a mention ends at the first one. `matchAll` requires the g flag
 * and works on a copy, so this shared expression keeps no position between calls.
 */
const MENTION = new RegExp(`${MENTION_SIGN}[\\p{L}\\p{M}\\p{N}_'’・-]*`, 'gu')

export function findMentionToken(text: string, caret: number): MentionToken | null {
  // A code point above 0xffff just before the caret means that the caret stands between the two
  // halves of a surrogate pair.
  const splitsCharacter = (text.codePointAt(caret - 1) ?? 0) > 0xffff
  if (!Number.isInteger(caret) || splitsCharacter) return null
  for (const { 0: mention, index: at } of text.matchAll(MENTION)) {
    const [start, last] = [at + 1, at + mention.length]
    if (caret < start || caret > last) continue
    // without spaces, what follows the caret is the rest of the sentence
    const end = UNSPACED.test(text.slice(caret, caret + 1)) ? caret : last
    return { at, start, end, query: text.slice(start, caret), token: text.slice(start, end) }
  }
  return null
}

export function insertMention(
  text: string,
  { at, end }: MentionToken,
  name: string,
  { ensureTrailingSpace = true } = {},
): MentionInsertion {
  const head = `${text.slice(0, at)}@${name.trim()}`
  const tail = text.slice(end) || (ensureTrailingSpace ? ' ' : '')
  const skipped = ensureTrailingSpace ? tail.length - tail.trimStart().length : 0
  return { text: head + tail, caret: head.length + skipped }
}

export function mentionPeople(store: VaultStore | undefined): PaletteItem[] {
  return Object.values(store?.entities ?? {})
    .filter(({ kind }) => kind === 'person')
    .map(({ id, name, aliases, meetingIds }) => ({
      id,
      kind: 'person',
      label: name,
      keywords: aliases,
      usageCount: meetingIds.length,
    }))
}

/** The best matching people, then the offer to create one of a new name. */
export function mentionCandidates(
  people: readonly PaletteItem[],
  query: string,
  limit = 8,
): MentionCandidate[] {
  const candidates = rankPaletteItems(people, query, { limit }).map(
    ({ item }): MentionCandidate => ({ kind: 'existing', name: item.label }),
  )
  const option = createPersonOption(query, people)
  return option ? [...candidates, { kind: 'create', name: option.name }] : candidates
}
