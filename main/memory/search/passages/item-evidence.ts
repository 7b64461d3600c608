/*
 * Gathers the memories that answer a question and the passages they came from, so that passage
 * search can use them. Open commitments come first when the question asks for nothing else; the
 * item search adds more if the caller wants items. Both lists are joined, traced to segment rows
 * within the scope, and split by the reason they count: matching the question's content, or being
 * of the kind asked for.
 */
import { normalizeNameKey, spokenCompany } from '../../../../common/identity/name-key.ts'
import type { MemoryItem } from '../../../../common/memory/records.ts'
import { inTurn } from '../../../../common/search/rank-fusion.ts'
import { distinctById, distinctValues } from '../../../../common/values.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { listEntityRows } from '../../rows/entities.ts'
import { itemView } from '../../rows/record-views.ts'
import { itemMatchesContent, searchItems } from '../items/item-search.ts'
import { openCommitments, pressingCommitments } from '../items/open-commitments.ts'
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
  // Being of the right kind is enough only if the question has no content terms besides its
  // intent. Otherwise an item has to match the content.
  const askedFor = (item: MemoryItem) => intentOnly && intentItemKinds(intent).includes(item.kind)
  // These are looked up even without includeItems, as their passages and their count are needed
  // then too.
  const commitments = intentOnly && intent === 'commitments' ? commitmentsInScope(deps, question, scope) : []
  const searched = includeItems
    ? searchItems(db, {
        ...question,
        entityIds: new Set([...question.entityIds, ...namesakeFirms(deps, question)]),
        query: text,
        content: core,
        hardRange: firmRange,
        meetingById: scope.all,
      })
        .slice(0, MOST_ITEMS)
        .map(row => itemView(db, row, names))
    : []
  // Commitments stand before the search results, so the cut at MOST_ITEMS drops found items first.
  const items = includeItems ? distinctById([...commitments, ...searched]).slice(0, MOST_ITEMS) : []
  // Up to 20 items may be returned, but besides the commitments only the first 12 found ones lead
  // to passages.
  const sources = distinctById([...commitments, ...searched.slice(0, 12)]).map(item => ({
    item,
    rids: sourceRids(db, item, scope),
  }))
  const ridLists = (test: (item: MemoryItem) => boolean) =>
    sources.filter(({ item }) => test(item)).map(({ rids }) => rids)
  const matches = (item: MemoryItem) => itemMatchesContent(item, core)
  return {
    items,
    hits: includeItems ? items.filter(item => askedFor(item) || matches(item)).length : commitments.length,
    rids: distinctValues(ridLists(item => askedFor(item) || matches(item)).flat()),
    supported: new Set(ridLists(matches).flat()),
    anchors: new Set(inTurn(ridLists(askedFor)).slice(0, Math.floor(question.limit / 2))),
  }
}

/** "Tessaly" is the project of that name, but what is known of Tessaly Ltd may be meant as well. */
function namesakeFirms({ db, names }: SearchDeps, { entityIds }: Question): string[] {
  const projects = [...entityIds].filter(id => id.startsWith('project:'))
  const called = projects.map(id => normalizeNameKey(names.name(id)))
  // Without a project in the question the organisations aren't read at all.
  const firms = called.length > 0 ? listEntityRows(db, { kind: 'org' }) : []
  return firms.filter(({ name_key }) => called.includes(spokenCompany(name_key))).map(({ id }) => id)
}

function commitmentsInScope(
  deps: SearchDeps,
  { people, projectIds }: Question,
  { meetings, projectsOf }: Scope,
): MemoryItem[] {
  const isAsked = (item: MemoryItem) => {
    // A person is involved in any of four ways: as owner, counterparty, subject or object.
    const involved = [item.ownerId, item.counterpartyId, item.subjectId, item.objectEntityId]
    if (people && !people.ids.some(id => involved.includes(id))) return false
    const heardIn = distinctValues(item.evidence.map(({ meetingId }) => meetingId))
    // A commitment without any meeting as evidence passes, since there is nothing to hold against
    // the scope.
    if (heardIn.length > 0 && !heardIn.some(id => meetings.has(id))) return false
    // The project may be the commitment's own or that of any meeting where it was heard. If the
    // question names no project, this doesn't matter.
    const projects = [item.contextProjectId, ...heardIn.flatMap(id => projectsOf.get(id) ?? [])]
    return projectIds.size === 0 || projects.some(id => id && projectIds.has(id))
  }
  return pressingCommitments(openCommitments(deps).filter(isAsked))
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
