import { normalizeNameKey } from '../../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import type { QueryEntity, QueryIntent, SearchRequest, TimeRange } from '../../../../common/memory/search.ts'
import { type ParsedTime, parseTimePhrase, widenRange } from '../../../../common/questions/time-phrases.ts'
import { distinctValues } from '../../../../common/values.ts'
import { ID_LIST, idList } from '../../db/id-list.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { containsName, firstWord } from '../names/name-in-text.ts'
import { preferEntities, resolveQueryEntities } from '../names/query-entities.ts'
import { classifyIntent } from '../question/intents.ts'
import { contentTerms, quotedPhrases } from '../question/terms.ts'
import type { SearchDeps } from './search-passages.ts'

/** A request, taken apart. */
export interface Question {
  text: string
  phrases: string[]
  intent: QueryIntent
  limit: number
  /** Meetings outside it are not searched. */
  firmRange: TimeRange | null
  /** Meetings inside it weigh more. */
  softRange: TimeRange | null
  entities: QueryEntity[]
  /** Everything asked about, projects included. */
  entityIds: Set<string>
  projectIds: Set<string>
  primaryProject: string | null
  people: NamedPeople | null
  content: string[]
}

export interface NamedPeople {
  ids: string[]
  meetings: Set<string>
  areNamedIn(text: string): boolean
}

export function readQuestion({ db, names, nowIso }: SearchDeps, request: SearchRequest): Question {
  const text = request.query.trim()
  const time = parseTimePhrase(text, nowIso)
  const entities = preferEntities(
    resolveQueryEntities(db, text, names, nowIso),
    request.preferEntityIds ?? [],
  )
  const namedIds = distinctValues(entities.flatMap(({ ids }) => ids))
  const entityIds = new Set([...(request.entityIds ?? []), ...namedIds])
  const entityNames = [...entities.map(({ name }) => name), ...[...entityIds].map(id => names.name(id))]
  return {
    text,
    phrases: distinctValues([...(request.phrases ?? []), ...quotedPhrases(text)]).filter(
      phrase => phrase.trim().length >= 2,
    ),
    intent: request.intent ?? classifyIntent(text),
    limit: Math.min(60, Math.max(1, Math.floor(request.limit ?? 20) || 1)),
    ...ranges(request.timeRange, time),
    entities,
    entityIds,
    projectIds: new Set([...(request.projectIds ?? []), ...[...entityIds].filter(isProjectId)]),
    primaryProject: request.projectIds?.[0] ?? null,
    people: namedPeople(
      db,
      namedIds.filter(id => id.startsWith('person:')),
    ),
    content: contentTerms(text, entityNames, [time.matched ?? '']),
  }
}

export const isProjectId = (id: string) => id.startsWith('project:')

function ranges(
  given: TimeRange | null | undefined,
  { range, soft }: ParsedTime,
): Pick<Question, 'firmRange' | 'softRange'> {
  if (given?.from || given?.to)
    return { firmRange: given.source === 'parsed' ? widenRange(given) : given, softRange: null }
  if (given !== undefined || !range) return { firmRange: null, softRange: null }
  return soft ? { firmRange: null, softRange: range } : { firmRange: widenRange(range), softRange: null }
}

function namedPeople(db: MemoryDb, ids: string[]): NamedPeople | null {
  if (ids.length === 0) return null
  const list = idList(ids)
  const firstNames = db
    .column(`SELECT name_key FROM entity_index WHERE kind = 'person' AND NOT archived AND id <> ?`, SELF_ID)
    .map(firstWord)
  const isTelling = (first: string) =>
    first.length >= 3 && firstNames.indexOf(first) === firstNames.lastIndexOf(first)
  const fullNames = db.column(`SELECT name_key FROM entity_index WHERE id IN ${ID_LIST}`, list)
  const keys = distinctValues([
    ...fullNames,
    ...db
      .column(`SELECT key FROM entity_keys WHERE entity_id IN ${ID_LIST}`, list)
      .filter(key => key.replace(/\s/g, '').length >= 3),
    ...fullNames.map(firstWord).filter(isTelling),
  ])
  return {
    ids,
    meetings: new Set(
      db.column(`SELECT meeting_id FROM meeting_entities WHERE entity_id IN ${ID_LIST}`, list),
    ),
    areNamedIn(text) {
      const normalized = normalizeNameKey(text)
      return keys.some(key => containsName(normalized, key))
    },
  }
}
