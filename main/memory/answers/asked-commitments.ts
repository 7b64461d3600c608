import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import { distinctById } from '../../../common/values.ts'
import type { ReadContext } from '../context/context.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { ItemRow } from '../db/row-types.ts'
import { ITEM_NOT_EXCLUDED } from '../rows/evidence.ts'
import { itemView } from '../rows/record-views.ts'
import { currentEmployments } from '../rows/relations.ts'
import { projectItems } from '../views/projects.ts'

const MOST_ASKED = 40
const MOST_FINISHED = 12

/**
 * What a question may ask for though other promises are more pressing: those made in the meetings of its days and with
 * the people it names, what these people owe and are owed, what stands on the pages of the projects it names, and what
 * the user finished last. A company stands for the people who work there.
 */
export function askedCommitments(
  { db, names }: Pick<ReadContext, 'db' | 'names'>,
  meetingIds: readonly string[],
  namedIds: readonly string[],
): MemoryItem[] {
  const employees = [...currentEmployments(db)].filter(([, { to_id }]) => namedIds.includes(to_id))
  const people = idList([...namedIds, ...employees.map(([id]) => id)])
  const theirs = db.column<string>(
    `SELECT meeting_id FROM meeting_entities WHERE role = 'attendee' AND entity_id IN ${ID_LIST}`,
    people,
  )
  // "What did I promise Ben last week?" is about his meetings of that week
  const both = theirs.filter(id => meetingIds.includes(id))
  const asked = idList(both.length > 0 ? both : [...meetingIds, ...theirs])
  const ofProjects = namedIds
    .filter(id => id.startsWith('project:'))
    .flatMap(id => projectItems(db, id).map(item => item.id))
  const last = (time: string, most: number, condition: string, ...values: string[]) =>
    db.all<ItemRow>(
      `SELECT * FROM items WHERE kind = 'commitment' AND status IN ('active', 'completed') AND ${condition}
       AND ${ITEM_NOT_EXCLUDED} ORDER BY ${time} DESC LIMIT ${most}`,
      ...values,
    )
  const rows = [
    ...last('observed_at', MOST_ASKED, `source_meeting_id IN ${ID_LIST}`, asked),
    ...last(
      'observed_at',
      MOST_ASKED,
      `(owner_id IN ${ID_LIST} OR counterparty_id IN ${ID_LIST})`,
      people,
      people,
    ),
    ...last('observed_at', MOST_ASKED, `id IN ${ID_LIST}`, idList(ofProjects)),
    ...last('updated_at', MOST_FINISHED, `owner_id = ? AND status = 'completed'`, SELF_ID),
  ]
  return distinctById(rows).map(row => itemView(db, row, names))
}
