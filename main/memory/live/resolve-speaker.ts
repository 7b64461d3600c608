/*
 * Turns a typed speaker name into ranked contacts and a verdict on how sure the match is.
 * matchingPeople first sorts contacts by how their names fit; resolveSpeaker then adds what the
 * meeting and the already linked people say about each one, and has them scored. A name that
 * normalizes to nothing ends early without candidates.
 */
import { mergeCandidates } from '../../../common/identity/merge-candidates.ts'
import { endOfName, normalizeNameKey } from '../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { SpeakerQuestion, SpeakerResolution } from '../../../common/memory/live.ts'
import type { MemoryContext } from '../context/context.ts'
import { listEntityRows, rowAliases } from '../rows/entities.ts'
import { metBefore } from '../rows/meetings.ts'
import { nameTombstone } from '../rows/tombstones.ts'
import { candidateVerdict, scoreCandidates } from '../search/names/candidates.ts'
import { candidateEvidence } from '../search/names/role-line.ts'
import { withoutTitle } from '../search/names/short-names.ts'

/** The contacts whom a name typed for a speaker may mean, best first. */
export function resolveSpeaker(
  ctx: MemoryContext,
  { name, meetingId, linkedEntityIds = [] }: SpeakerQuestion,
): SpeakerResolution {
  const { db } = ctx
  const key = normalizeNameKey(name)
  if (!key) return { status: 'none', candidates: [], deletedNameAt: null }
  const names = ctx.names()
  const matches = matchingPeople(ctx, name, key)
  const evidence = [...matches].map(([id, match]) =>
    candidateEvidence(db, names, id, {
      exact: match === 'exact',
      attendee: Boolean(
        db.get(
          `SELECT 1 FROM meeting_entities WHERE meeting_id = ? AND entity_id = ? AND role = 'attendee'`,
          meetingId,
          id,
        ),
      ),
      explicitLink: linkedEntityIds.includes(id),
      coAttendeeOverlap: metBefore(db, id, linkedEntityIds),
    }),
  )
  const candidates = scoreCandidates(evidence)
  // Contacts found only by likeness must stay a question, however well they score. The size check
  // is needed because every() is true for an empty map, and no match at all is left to
  // candidateVerdict.
  const isGuess = matches.size > 0 && [...matches.values()].every(match => match === 'similar')
  return {
    status: isGuess ? 'ambiguous' : candidateVerdict(candidates, evidence, 'speaker'),
    candidates,
    deletedNameAt: nameTombstone(db, name)?.created_at ?? null,
  }
}

/** Somebody has the whole name, or is called by it for short; "Anna Lund" may be another than the contact "Anna". */
type Match = 'exact' | 'short' | 'similar'

/**
 * Gives each contact its strongest kind of match: the whole name is tested before the short form,
 * and likeness comes last. The user's own entry is taken out first, so it can't be offered.
 */
function matchingPeople({ db, identity }: MemoryContext, name: string, key: string): Map<string, Match> {
  const people = listEntityRows(db, { kind: 'person' })
    .filter(({ id }) => id !== SELF_ID)
    .map(row => ({ id: row.id, known: [row.name, ...rowAliases(row)] }))
  const isCalled = (known: string[], wanted: string) => known.some(each => normalizeNameKey(each) === wanted)
  const exact = people.filter(({ known }) => isCalled(known, key))
  // Likeness is tried only when nobody has the whole name. Short matches are still collected
  // beside exact ones, so two contacts can compete.
  const similar = exact.length > 0 ? [] : mergeCandidates(identity.store, name).map(({ intoId }) => intoId)
  const short = withoutTitle(name)
  const matches = people.flatMap(({ id, known }): Array<[string, Match]> => {
    if (isCalled(known, key)) return [[id, 'exact']]
    if (isCalled(known, normalizeNameKey(short)) || known.some(each => endOfName(each, short)))
      return [[id, 'short']]
    // An id from the identity store counts only if it is also among the listed people.
    return similar.includes(id) ? [[id, 'similar']] : []
  })
  return new Map(matches)
}
