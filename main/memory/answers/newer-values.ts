import type { ProposalChange } from '../../../common/memory/proposals.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import type { Passage } from '../../../common/memory/search.ts'
import type { ReadContext } from '../context/context.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { ItemRow } from '../db/row-types.ts'
import { newestFirst } from '../db/times.ts'
import { numberPassages } from '../prompts/evidence-blocks.ts'
import { ITEM_NOT_EXCLUDED } from '../rows/evidence.ts'
import { getItemRow } from '../rows/items.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { itemView } from '../rows/record-views.ts'
import { waitingChanges } from '../rows/waiting-changes.ts'
import { isSaidIn, itemSources } from './item-sources.ts'

type Read = Pick<ReadContext, 'db' | 'names'>

/**
 * The items and whatever took the place of an outdated one, with the passages in which all of it was said. What only a
 * passage holds counts too: whatever is asked, an answer may quote it.
 */
export function withNewerValues(
  read: Read,
  items: readonly MemoryItem[],
  passages: readonly Passage[],
): { items: MemoryItem[]; passages: Passage[] } {
  const shown = [...passages, ...itemSources(read.db, items, passages)]
  const known = withSuccessors(read, items, shown)
  return { items: known, passages: numberPassages([...shown, ...itemSources(read.db, known, shown)]) }
}

/** Where people said what replaced a statement of these passages. */
export function newerPassages(read: Read, passages: readonly Passage[]): Passage[] {
  return withNewerValues(read, [], passages).passages.slice(passages.length)
}

/** `supersededBy` names what replaced an item, or will once the user agrees: that one is "pending". */
function withSuccessors(
  read: Read,
  items: readonly MemoryItem[],
  passages: readonly Passage[],
): MemoryItem[] {
  const waiting = waitingReplacements(read)
  const asked = new Set(Array.from(waiting.values(), ({ byItemId }) => byItemId))
  const known = new Map<string, MemoryItem>()
  const found = [...items, ...changedIn(read, passages, waiting.keys())]
  for (const item of found) {
    if (known.has(item.id)) continue
    const change = waiting.get(item.id)
    const next = newestAfter(read, item.id) ?? (change && replacement(read, item, change))
    const { id, status, supersededBy } = item
    known.set(id, {
      ...item,
      status: asked.has(id) ? 'pending' : status,
      supersededBy: next?.id ?? supersededBy,
    })
    if (next) found.push(next)
  }
  return [...known.values()]
}

/** What was said there and may have changed since: it was replaced, the user corrected it, or it may be due on another day. */
function changedIn({ db, names }: Read, passages: readonly Passage[], waiting: Iterable<string>) {
  return db
    .all<ItemRow>(
      `SELECT * FROM items WHERE (status IN ('superseded', 'retracted') OR superseded_by IS NOT NULL OR origin = 'user_stated' OR id IN ${ID_LIST}
         OR (due_date IS NOT NULL AND EXISTS (
           SELECT 1 FROM evidence WHERE target_type = 'item' AND target_id = items.id AND meeting_id <> source_meeting_id)))
       AND id IN (SELECT target_id FROM evidence WHERE target_type = 'item' AND meeting_id IN ${ID_LIST})`,
      idList(waiting),
      idList(passages.map(({ meetingId }) => meetingId)),
    )
    .map(row => itemView(db, row, names))
    .filter(({ evidence }) => evidence.some(said => passages.some(passage => isSaidIn(said, passage))))
}

/**
 * By the item that each would replace; of several, the one that was said last. Where the user has accepted an earlier
 * one of them, the accepted value is what the later one would replace.
 */
function waitingReplacements(read: Read): Map<string, ProposalChange> {
  const { db } = read
  const saidAt = ({ evidence }: ProposalChange) => evidence[0]?.meetingDate
  return new Map(
    waitingChanges(db, '"action":"supersede_item"')
      .filter(({ action, item, evidence }) => {
        const isExcluded = evidence.some(({ meetingId }) => getMeetingRow(db, meetingId ?? '')?.excluded)
        return action === 'supersede_item' && item && !isExcluded
      })
      .sort((a, b) => newestFirst(saidAt(b), saidAt(a)))
      .flatMap(change => {
        const id = change.targetItemId ?? ''
        const accepted = newestAfter(read, id)
        if (accepted && newestFirst(saidAt(change), accepted.observedAt) >= 0) return []
        return [[accepted?.id ?? id, change] as const]
      }),
  )
}

function newestAfter({ db, names }: Read, id: string): MemoryItem | undefined {
  const newest = db.get<ItemRow>(
    `WITH RECURSIVE later(later_id, step) AS (
       SELECT superseded_by, 1 FROM items WHERE id = ?1
       UNION SELECT superseded_by, step + 1 FROM later JOIN items ON id = later_id WHERE step < 1000
     )
     SELECT items.* FROM later JOIN items ON id = later_id WHERE id <> ?1 AND ${ITEM_NOT_EXCLUDED}
     ORDER BY step DESC LIMIT 1`,
    id,
  )
  return newest && itemView(db, newest, names)
}

/** It isn't stored before the user agrees, unless it stands beside the former statement so far. */
function replacement({ db, names }: Read, former: MemoryItem, change: ProposalChange): MemoryItem {
  const { changeId, byItemId, item, evidence } = change
  const stored = getItemRow(db, byItemId ?? '')
  if (stored) return itemView(db, stored, names)
  const { subjectId, predicate } = former
  // only what both are about is the former's: nobody has confirmed this one, and it isn't late
  const own = { origin: 'ai_inferred', commitmentState: null, supersededBy: null } as const
  return { ...former, ...item, ...own, subjectId, predicate, id: changeId, status: 'pending', evidence }
}
