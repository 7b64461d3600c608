import { itemDedupeKey } from '../../../common/memory/keys.ts'
import { escapeRegExp } from '../../../common/values.ts'
import type { MemoryContext } from '../context/context.ts'
import type { EvidenceRow } from '../db/row-types.ts'
import { getItemRow, updateItemRow } from '../rows/items.ts'
import { getRelationRow, updateRelationRow } from '../rows/relations.ts'
import { rowValue } from './ended-value.ts'

/** As a whole word, and the first name alone where the statement begins with it: "Anna sends the deck". */
function ownName(name: string): RegExp {
  const [whole, first] = [name, name.split(' ')[0]!].map(escapeRegExp)
  return new RegExp(String.raw`(?<!\p{sc=Latin})${whole}(?!\p{sc=Latin})|^${first}(?=['’]s | \p{Ll})`, 'gu')
}

interface Speaker {
  speakerId: number
  label: string
  entityId: string | null
}

/**
 * A line turned out to be somebody else's. What was learned from it is learned anew, but what the user confirmed or
 * edited stays as it is, and so has to move to them here. What others said, too, stays with the first one.
 * `speakerNow`: null where the speaker is the same, or unknown.
 */
export function moveOwnWords(
  ctx: MemoryContext,
  meetingId: string,
  speakerNow: (line: EvidenceRow) => Speaker | null | undefined,
): void {
  const { db } = ctx
  const names = ctx.names()
  const heard = db.all<EvidenceRow>(
    `SELECT * FROM evidence WHERE (target_type, target_id) IN (SELECT target_type, target_id FROM evidence WHERE meeting_id = ?)`,
    meetingId,
  )
  for (const [id, lines] of Map.groupBy(heard, ({ target_id }) => target_id)) {
    const item = getItemRow(db, id)
    const relation = item ? undefined : getRelationRow(db, id)
    // what the user called wrong of the first one may well be true of the other
    if (!(item ?? relation)?.sticky || item?.status === 'retracted') continue
    const fromId = item?.subject_id ?? relation?.from_id
    const speakers = lines.map(line =>
      line.meeting_id === meetingId && line.speaker_entity_id === fromId ? speakerNow(line) : null,
    )
    const [toId, another] = new Set(speakers.map(speaker => speaker?.entityId ?? null))
    if (!fromId || !toId || another !== undefined || toId === fromId) continue
    db.tx(() => {
      for (const [i, line] of lines.entries())
        db.run(
          'UPDATE evidence SET speaker_id = ?, speaker_label = ?, speaker_entity_id = ? WHERE id = ?',
          speakers[i]!.speakerId,
          speakers[i]!.label,
          toId,
          line.id,
        )
      if (relation) updateRelationRow(db, id, { fromId: toId })
      if (!item) return
      const statement = item.statement.replace(ownName(names.name(fromId)), () => names.name(toId))
      updateItemRow(db, id, {
        statement,
        subjectId: toId,
        ownerId: item.owner_id === fromId ? toId : undefined,
        dedupeKey: itemDedupeKey(toId, item.predicate, rowValue({ ...item, statement })),
      })
    })
  }
}
