import type { QueryEntity, QueryIntent, SearchRequest, TimeRange } from '../../../../common/memory/search.ts'
import { type ParsedTime, parseTimePhrase, widenRange } from '../../../../common/questions/time-phrases.ts'
import { distinctValues } from '../../../../common/values.ts'
import { ID_LIST, idList } from '../../db/id-list.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { nowIso } from '../../db/times.ts'
import { preferEntities, resolveQueryEntities } from '../names/query-entities.ts'
import { type AskedEntity, askedEntities } from '../names/spoken-names.ts'
import { classifyIntent } from '../question/intents.ts'
import { contentTerms, coreTerms, dropGenericVerbs, quotedPhrases } from '../question/terms.ts'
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
  /** "january", when its year is open. */
  month: string | null
  entities: QueryEntity[]
  asked: AskedEntity[]
  /** Everything asked about, projects included. */
  entityIds: Set<string>
  projectIds: Set<string>
  primaryProject: string | null
  people: NamedPeople | null
  /** What the full-text index is asked for. */
  words: string[]
  /** The words without the names. */
  content: string[]
  /** Those that tell what is asked: a passage that holds them is sure to be about it. */
  core: string[]
}

interface NamedPeople {
  ids: string[]
  meetings: Set<string>
}

export function readQuestion({ db, names }: SearchDeps, request: SearchRequest): Question {
  const text = request.query.trim()
  const time = parseTimePhrase(text, nowIso())
  const entities = preferEntities(resolveQueryEntities(db, text, names), request.preferEntityIds ?? [])
  const namedIds = distinctValues(entities.flatMap(({ ids }) => ids))
  const entityIds = new Set([...(request.entityIds ?? []), ...namedIds])
  const projectIds = new Set([...(request.projectIds ?? []), ...[...entityIds].filter(isProjectId)])
  const asked = askedEntities(
    db,
    entities,
    [...new Set([...entityIds, ...projectIds])].filter(id => !namedIds.includes(id)),
  )
  // where nothing is named, what is said of "Friday" counts like that: it may tell what comes then
  if (time.mayBeNext && asked.length === 0)
    asked.push({ ids: [], names: [time.matched!.replace(/^on (?:the )?/, '')] })
  const entityNames = [...entities.map(({ name }) => name), ...[...entityIds].map(id => names.name(id))]
  const content = contentTerms(text, entityNames, [time.matched ?? ''])
  return {
    text,
    phrases: distinctValues([...(request.phrases ?? []), ...quotedPhrases(text)]).filter(
      phrase => phrase.trim().length >= 2,
    ),
    intent: request.intent ?? classifyIntent(text),
    limit: Math.min(60, Math.max(1, Math.floor(request.limit ?? 20) || 1)),
    ...ranges(request.timeRange, time),
    month: time.month,
    entities,
    asked,
    entityIds,
    projectIds,
    primaryProject: request.projectIds?.[0] ?? null,
    people: namedPeople(
      db,
      asked.filter(({ ids }) => ids.some(id => id.startsWith('person:') && namedIds.includes(id))),
    ),
    words: contentTerms(text),
    content,
    // "What do we know about Anna?" is about Anna; without a name, the verb is all there is
    core: entityIds.size ? dropGenericVerbs(content) : coreTerms(content),
  }
}

const isProjectId = (id: string) => id.startsWith('project:')

function ranges(
  given: TimeRange | null | undefined,
  { range, soft }: ParsedTime,
): Pick<Question, 'firmRange' | 'softRange'> {
  if (given?.from || given?.to)
    return { firmRange: given.source === 'parsed' ? widenRange(given) : given, softRange: null }
  if (given !== undefined || !range) return { firmRange: null, softRange: null }
  return soft ? { firmRange: null, softRange: range } : { firmRange: widenRange(range), softRange: null }
}

function namedPeople(db: MemoryDb, people: AskedEntity[]): NamedPeople | null {
  if (people.length === 0) return null
  const ids = people.flatMap(person => person.ids).filter(id => id.startsWith('person:'))
  return {
    ids,
    meetings: new Set(
      db.column(`SELECT meeting_id FROM meeting_entities WHERE entity_id IN ${ID_LIST}`, idList(ids)),
    ),
  }
}
