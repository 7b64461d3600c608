import { countPerson } from '../../../common/identity/name-in-text.ts'
import { nameWords, textKey } from '../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { LookupRequest } from '../../../common/memory/lookup.ts'
import { distinctValues } from '../../../common/values.ts'
import { type MemoryContext, perMemory } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getEntityRow, listEntityRows } from '../rows/entities.ts'
import { isSearchableKey } from '../rules/name-in-text.ts'
import { searchDetailed } from '../search/search.ts'
import { LookupAgent } from './lookup/lookup-agent.ts'
import { listMeetingsForLookup, readMeetingLines } from './lookup/meeting-reads.ts'

const MOST_PEOPLE = 8

const lookupAgent = perMemory(ctx => {
  const { db } = ctx
  const agent = new LookupAgent({
    llm: ctx.llm,
    now: () => ctx.now(),
    ownerName: () => ctx.ownerDisplayName(),
    send: update => ctx.push('chat:lookup', update),
    sources: {
      listMeetings: filter => listMeetingsForLookup(db, filter),
      readMeeting: (meetingId, fromSec, toSec) => readMeetingLines(db, meetingId, fromSec, toSec),
      personBrief: entityId => personBrief(db, entityId),
      search: async (query, excludeMeetingId) => {
        const { passages } = await searchDetailed(
          ctx,
          { query, excludeMeetingId, limit: 12, includeItems: false },
          { semanticTimeoutMs: 1_500 },
        )
        return passages.map(({ meetingId, meetingTitle, meetingDate, startSec, text }) => ({
          meetingId,
          title: meetingTitle,
          date: meetingDate,
          startSec,
          text,
        }))
      },
    },
  })
  ctx.signal.addEventListener('abort', () => agent.close())
  return agent
})

/** Returns the lookup's id. People whom the question names by first name are looked at besides those in the meeting. */
export function startLookup(ctx: MemoryContext, request: LookupRequest): string {
  const question = textKey(request.question)
  const named = listEntityRows(ctx.db, { kind: 'person' }).filter(({ id, name }) => {
    const [firstName = ''] = nameWords(name)
    return (
      id !== SELF_ID && isSearchableKey(firstName) && countPerson(request.question, question, firstName) > 0
    )
  })
  const participantEntityIds = distinctValues([
    ...request.participantEntityIds,
    ...named.map(({ id }) => id),
  ]).slice(0, MOST_PEOPLE)
  return lookupAgent(ctx).start({ ...request, participantEntityIds })
}

export function cancelLookup(ctx: MemoryContext, lookupId: string): boolean {
  return lookupAgent(ctx).cancel(lookupId)
}

function personBrief(db: MemoryDb, entityId: string) {
  const entity = getEntityRow(db, entityId)
  if (!entity || entity.archived) return null
  const summary = db.scalar<string>('SELECT text FROM entity_summaries WHERE entity_id = ?', entityId)
  return { name: entity.name, about: summary?.replace(/\s+/g, ' ').slice(0, 300) || null }
}
