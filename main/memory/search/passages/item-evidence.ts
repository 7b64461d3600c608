import type { MemoryItem } from '../../../../common/memory/records.ts'
import { distinctById, distinctValues } from '../../../../common/values.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { itemView } from '../../rows/record-views.ts'
import { itemMatchesContent, searchItems } from '../items/item-search.ts'
import { type OpenCommitments, openCommitmentsForSearch } from '../items/open-commitments.ts'
import { intentItemKinds, intentOnlyTerms } from '../question/intents.ts'
import { coreTerms } from '../question/terms.ts'
import type { Question } from './question.ts'
import type { Scope } from './scope.ts'
import type { SearchDeps } from './search-passages.ts'
import { segmentAt } from './segment-rows.ts'

/** The memories that fit a question, and the passages that they were learned from. */
interface ItemEvidence {
  items: MemoryItem[]
  /** How many memories count as an answer. */
  hits: number
  rids: number[]
  /** The passages of memories that match the question's terms. */
  supported: Set<number>
  /** Passages that are shown whatever their score, when the question only asks for a kind of memory. */
  anchors: Set<number>
}

export const MOST_ITEMS = 20

export function itemEvidence(
  deps: SearchDeps,
  question: Question,
  scope: Scope,
  includeItems: boolean,
): ItemEvidence {
  const { db, names } = deps
  const { text, core, intent, firmRange } = question
  const intentOnly = intentOnlyTerms(intent, coreTerms(question.content))
  const askedFor = (item: MemoryItem) => intentOnly && intentItemKinds(intent).includes(item.kind)
  const { open, delivered } =
    intentOnly && intent === 'commitments'
      ? ownCommitments(deps, question, scope)
      : { open: [], delivered: [] }
  const searched = includeItems
    ? searchItems(db, {
        ...question,
        query: text,
        content: core,
        hardRange: firmRange,
        meetingById: scope.all,
      })
        .slice(0, MOST_ITEMS)
        .map(row => itemView(db, row, names))
    : []
  const items = includeItems ? distinctById([...open, ...delivered, ...searched]).slice(0, MOST_ITEMS) : []
  const sources = distinctById([...open, ...searched.slice(0, 12)]).map(item => ({
    item,
    rids: sourceRids(db, item, scope),
  }))
  const ridLists = (test: (item: MemoryItem) => boolean) =>
    sources.filter(({ item }) => test(item)).map(({ rids }) => rids)
  const matches = (item: MemoryItem) => itemMatchesContent(item, core)
  return {
    items,
    hits: includeItems ? items.filter(item => askedFor(item) || matches(item)).length : open.length,
    rids: distinctValues(ridLists(item => askedFor(item) || matches(item)).flat()),
    supported: new Set(ridLists(matches).flat()),
    anchors: new Set(roundRobin(ridLists(askedFor)).slice(0, Math.floor(question.limit / 2))),
  }
}

function ownCommitments(
  { db, names }: SearchDeps,
  { people, projectIds }: Question,
  scope: Scope,
): OpenCommitments {
  return openCommitmentsForSearch(db, names, {
    meetingDates: new Map([...scope.meetings].map(([id, { date }]) => [id, date])),
    people: people?.ids,
    projectIds,
    projectMeetings: scope.projectsOf,
  })
}

/** Oldest first, as the evidence is. */
function sourceRids(db: MemoryDb, { evidence }: MemoryItem, scope: Scope): number[] {
  return distinctValues(
    evidence.map(({ meetingId, startSec }) =>
      meetingId && startSec !== null && scope.meetings.has(meetingId)
        ? segmentAt(db, meetingId, startSec)?.rid
        : null,
    ),
  )
}

export function roundRobin(lists: number[][]): number[] {
  const rounds = Math.max(0, ...lists.map(({ length }) => length))
  return distinctValues(Array.from({ length: rounds }, (_, round) => lists.map(list => list[round])).flat())
}
