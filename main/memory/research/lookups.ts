/*
 * Starts and cancels lookups in earlier meetings through the lookup agent of the given memory.
 * Before a start, people named in the question join the participants of the request; the agent
 * does the rest.
 */
import { countPerson } from '../../../common/identity/name-in-text.ts'
import { nameWords, textKey } from '../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { LookupRequest } from '../../../common/memory/lookup.ts'
import { distinctValues } from '../../../common/values.ts'
import { type MemoryContext, perMemory } from '../context/context.ts'
import { listEntityRows } from '../rows/entities.ts'
import { isSearchableKey } from '../rules/name-in-text.ts'
import { LookupAgent } from './lookup/lookup-agent.ts'

const MOST_PEOPLE = 8

/**
 * Start and cancel have to reach the same agent, as a cancel brings nothing but the id that the
 * start returned.
 */
const lookupAgent = perMemory(ctx => new LookupAgent(ctx))

/** Returns the lookup's id. People whom the question names by first name are looked at besides those in the meeting. */
export function startLookup(ctx: MemoryContext, request: LookupRequest): string {
  const question = textKey(request.question)
  const named = listEntityRows(ctx.db, { kind: 'person' }).filter(({ id, name }) => {
    const [firstName = ''] = nameWords(name)
    return (
      id !== SELF_ID && isSearchableKey(firstName) && countPerson(request.question, question, firstName) > 0
    )
  })
  // Participants come first, so the cut to eight drops named people before them: with six
  // participants and four others named, two of the four stay.
  const participantEntityIds = distinctValues([
    ...request.participantEntityIds,
    ...named.map(({ id }) => id),
  ]).slice(0, MOST_PEOPLE)
  return lookupAgent(ctx).start({ ...request, participantEntityIds })
}

export function cancelLookup(ctx: MemoryContext, lookupId: string): boolean {
  return lookupAgent(ctx).cancel(lookupId)
}
