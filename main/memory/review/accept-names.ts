/*
 * Carries out the user's decisions about who or what a name in a proposal means. First the missing
 * contacts are worked out, or created where the user answered that it is somebody new; then
 * accepting a change looks up the entity, by the user's choice or else by name, and moves what was
 * stored under placeholder ids to it. An accepted new entity takes over its name everywhere,
 * whereas an answer about identity is applied with the proposal's own meeting or note. Both record
 * what they settled and touched in the shared result.
 */
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { isPersonalPredicate, isSingleValued } from '../../../common/memory/predicates.ts'
import type {
  DecisionRequest,
  ProposalChange,
  ProposalDecision,
  ProposedRelation,
} from '../../../common/memory/proposals.ts'
import { distinctValues } from '../../../common/values.ts'
import { createNamesake, opsToHave } from '../contacts/ensure-entity.ts'
import type { MemoryContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { MeetingSpeakerRow } from '../db/row-types.ts'
import { organisationCalled, startsWithName } from '../rows/entities.ts'
import { changesOf, getProposalRow, isUndecided } from '../rows/proposals.ts'
import { relinkMeetingSpeakers } from '../rows/relink-speakers.ts'
import { repointEntity } from '../rows/repoint.ts'
import { waitingChanges } from '../rows/waiting-changes.ts'
import { withoutTitle } from '../search/names/short-names.ts'
import { auditDecision, type Decided, firstEntityIdByName, subjectCalled, withEdits } from './decision.ts'

/** The contacts that must exist, and be shown, before these decisions can be carried out. */
export function namesToCreate(
  db: MemoryDb,
  { proposalId, decisions }: DecisionRequest,
): Array<NonNullable<ProposalChange['entity']>> {
  const proposal = getProposalRow(db, proposalId)
  const changes = proposal ? changesOf(proposal) : []
  const wanted = new Map<string, NonNullable<ProposalChange['entity']>>()
  for (const decision of decisions) {
    const change = changes.find(({ changeId }) => changeId === decision.changeId)
    // Decisions for unknown, already decided or rejected changes need no contact.
    if (!change || !isUndecided(change) || decision.action === 'reject') continue
    const edited = withEdits(change, decision)
    // One change may need two contacts: "Anna works at Acme" with both ends unknown asks for the
    // person and the organisation.
    for (const needed of [newSource(edited.relation), entityNeeded(db, edited, decision, changes)]) {
      const name = needed?.name.trim()
      if (!needed || !name || opsToHave(db, { ...needed, name }).length === 0) continue
      const key = `${needed.kind}|${normalizeNameKey(name)}`
      // Several changes may need the same contact, so it is listed once per kind and normalised
      // name. An entry with a former name replaces an earlier one, or that name would be lost.
      if (!wanted.has(key) || needed.formerName) wanted.set(key, { ...needed, name })
    }
  }
  return [...wanted.values()]
}

function entityNeeded(
  db: MemoryDb,
  { action, entity, item, relation }: ProposalChange,
  { chosenEntityId }: ProposalDecision,
  siblings: ProposalChange[],
): ProposalChange['entity'] {
  // An entity the user picked exists already, so nothing is to be made.
  if (action === 'create_entity') return chosenEntityId ? undefined : entity
  // These are left to createNamesakes, which makes a contact only on an explicit answer.
  if (action === 'resolve_identity') return undefined
  if (relation?.toName && !relation.toId) return newTarget(relation)
  const { subjectName: name, subjectId, subjectKind } = item ?? {}
  // From here on only an item whose subject has a name, but neither an id nor a match, can need a
  // contact.
  if (!item || !name || subjectId || subjectCalled(db, item)) return
  // a fact about a new organisation or project must not make a person of its name, nor another project of a short one
  const introducedBy = (changes: ProposalChange[]) =>
    changes
      .flatMap(({ entity, relation }) => entity ?? (relation?.toName ? newTarget(relation) : []))
      .filter(({ kind }) => !subjectKind || kind === subjectKind)
      .filter(other => [other.name, other.formerName].some(known => known && startsWithName(known, name)))
  const isThing =
    isSingleValued(item.predicate ?? '', item.kind) && !isPersonalPredicate(item.predicate ?? '')
  // Other proposals are consulted only for facts that hold one value and aren't personal; for the
  // rest, this proposal's own changes have to do.
  const waiting = isThing ? waitingChanges(db, name) : []
  // The first match within this proposal wins. One from another proposal counts only if it is the
  // sole candidate.
  const introduced = introducedBy(siblings)[0] ?? onlyThing(introducedBy(waiting))
  const another = waiting.find(change => change.item?.subjectName === name && change.item.subjectKind)
  // The kind comes from the strongest hint: the entity introduced, then the item's own kind, then
  // that of a waiting fact with exactly this name. Without any, a fact about a thing makes a
  // project and any other a person.
  const kind =
    introduced?.kind ?? subjectKind ?? another?.item?.subjectKind ?? (isThing ? 'project' : 'person')
  if (kind === 'person') return { kind, name }
  if (organisationCalled(db, name, kind === 'org')) return
  // A fact about "Atlas" beside a new project "Atlas Relaunch" asks for "Atlas Relaunch". If only
  // the former name matched, the item's own name stays.
  return { kind, name: introduced && startsWithName(introduced.name, name) ? introduced.name : name }
}

/** What other meetings introduced may be something else, unless only one fits. */
function onlyThing(entities: Array<NonNullable<ProposalChange['entity']>>) {
  const things = entities.filter(({ kind }) => kind !== 'person')
  // Names are compared in normalised form, so one thing proposed twice still counts as one. No
  // candidate or two different ones give undefined.
  return new Set(things.map(({ name }) => normalizeNameKey(name))).size === 1 ? things[0] : undefined
}

const newTarget = ({ toKind, toName = '' }: ProposedRelation): NonNullable<ProposalChange['entity']> => ({
  kind: toKind ?? 'org',
  name: toName,
})

/** Only people work somewhere or report to somebody. */
const newSource = (relation?: ProposedRelation): ProposalChange['entity'] =>
  relation?.fromId.startsWith('name:') && ['works_at', 'reports_to'].includes(relation.type)
    ? { kind: 'person', name: relation.fromId.slice('name:'.length) }
    : undefined

/** "Which one?" answered with "somebody new" makes a contact, though others have the name. Returns the ids by change. */
export async function createNamesakes(
  ctx: MemoryContext,
  { proposalId, decisions }: DecisionRequest,
): Promise<Map<string, string>> {
  const created = new Map<string, string>()
  const proposal = getProposalRow(ctx.db, proposalId)
  for (const { changeId, action, chosenEntityId } of decisions) {
    const asked = proposal && changesOf(proposal).find(change => change.changeId === changeId)
    if (asked?.action !== 'resolve_identity' || !asked.entity || !isUndecided(asked)) continue
    // Only an explicit null means "somebody new"; undefined means that the question wasn't
    // answered that way, and no contact is made.
    if (action === 'reject' || chosenEntityId !== null) continue
    const { kind, name } = asked.entity
    created.set(changeId, await createNamesake(ctx, withoutTitle(name), kind))
  }
  return created
}

/** What was stored under the bare name, or under a speaker of that name, now belongs to the entity. */
export function acceptCreateEntity(decided: Decided): void {
  const { db, result, change } = decided
  const { entity, evidence } = change
  // Without a choice, the entity is found by name and kind, so it must exist by now; otherwise the
  // change has no effect.
  const entityId =
    entity && (decided.decision.chosenEntityId ?? firstEntityIdByName(db, entity.name, entity.kind))
  if (!entityId) return
  if (entityId.startsWith('project:')) result.projects.set(entityId, evidence)
  const names = distinctValues([entity.name, entity.formerName]).map(name => `name:${name}`)
  // The speakers are linked while this list is built, before the first placeholder is moved. The
  // former name is included, so facts filed under it follow too.
  for (const placeholder of [...names, ...linkSpeakersNamed(db, entity.name, entityId)]) {
    repointEntity(db, placeholder, entityId)
    result.settled.set(placeholder, entityId)
  }
  result.touched.add(entityId)
  auditDecision(decided, { targetType: 'entity', targetId: entityId })
}

/** The answer holds for its meeting or note: in another, the same name may be somebody else. */
export function acceptIdentity(decided: Decided): void {
  const { db, result, proposal, change } = decided
  const { entity } = change
  // Without a chosen id this takes the first person of that name, so a newly made namesake has to
  // arrive as the chosen id.
  const entityId =
    entity && (decided.decision.chosenEntityId ?? firstEntityIdByName(db, entity.name, 'person'))
  if (!entityId) return
  const meetingId = proposal.source_ref
  // Without a meeting no speakers are linked, because the helper would then take those of all
  // meetings.
  const speakers = meetingId ? linkSpeakersNamed(db, entity.name, entityId, meetingId) : []
  if (meetingId && speakers.length > 0) result.spoke.push({ person: entityId, meetingId })
  // The placeholder for an ambiguous name is shared between sources, so the source is passed along
  // to keep the answer to this one.
  for (const placeholder of [`ambiguous:${normalizeNameKey(entity.name)}`, ...speakers]) {
    repointEntity(db, placeholder, entityId, meetingId)
    result.settled.set(placeholder, entityId)
  }
  result.touched.add(entityId)
  auditDecision(decided, { op: 'resolve_identity', targetType: 'entity', targetId: entityId })
}

/** Returns the placeholders that stood for these speakers. Without a meeting it takes those of all. */
function linkSpeakersNamed(db: MemoryDb, name: string, entityId: string, meetingId?: string): string[] {
  const key = normalizeNameKey(name)
  return db
    .all<MeetingSpeakerRow>(
      'SELECT * FROM meeting_speakers WHERE entity_id IS NULL AND meeting_id = COALESCE(?, meeting_id)',
      meetingId,
    )
    .filter(({ label }) => normalizeNameKey(label) === key)
    .map(({ meeting_id, speaker_id }) => {
      // Mapping also writes: each match is linked to the entity before its old placeholder is
      // returned. Speakers that already have an entity were left out by the query, so earlier
      // links stay.
      relinkMeetingSpeakers(db, meeting_id, [{ speakerId: speaker_id, entityId }])
      return `speaker:${meeting_id}:${speaker_id}`
    })
}
