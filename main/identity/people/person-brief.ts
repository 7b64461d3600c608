/*
 * Finds the entities that a text names and describes one of them for a prompt. personBrief joins
 * three sources: a digest of a store cut down to that entity, the facts about it, and a few
 * earlier meetings. Meetings attended come before those that merely name the entity, and a part
 * without content is left out with its heading.
 */
import { namesAny } from '../../../common/identity/name-in-text.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultEntity, VaultStore } from '../../../common/identity/vault-store.ts'
import { distinctById, distinctValues } from '../../../common/values.ts'
import { scoreMeetingRelevance } from '../meeting-selection.ts'
import { newestFirst, type VaultMeetingSummary } from '../meeting-summaries.ts'
import { EMPTY_VAULT, vaultDigest } from '../model/vault-digest.ts'

/**
 * Archived entities are matched too; personBrief then leaves out their profile.
 */
export function mentionedEntities(text: string, store: VaultStore): VaultEntity[] {
  return Object.values(store.entities).filter(entity =>
    namesAny(text, namesOf(entity, 2), entity.kind === 'person'),
  )
}

/** The meetings that somebody attended, then those that name them. */
function priorMeetingsWith(
  entity: VaultEntity,
  meetings: readonly VaultMeetingSummary[],
  limit = 3,
): VaultMeetingSummary[] {
  const attended = new Set(entity.attendedMeetingIds)
  const absent = new Set(entity.notAttendedMeetingIds)
  const names = namesOf(entity, 3)
  // Asks for more than the limit, as the name check drops some: a limit of 3 fetches 12, a limit
  // of 5 fetches 20.
  const naming = scoreMeetingRelevance(meetings, entity.name, Math.max(limit * 4, 12)).filter(
    ({ title, summary, speakers }) =>
      namesAny([title, summary, ...speakers].join(' '), names, entity.kind === 'person'),
  )
  // Being marked absent beats both sources. With a limit of 3, two attended meetings and four
  // others that name the entity give the two attended and one of the others.
  return distinctById([...newestFirst(meetings.filter(({ id }) => attended.has(id))), ...naming])
    .filter(({ id }) => !absent.has(id))
    .slice(0, limit)
}

export function personBrief(
  store: VaultStore,
  entity: VaultEntity,
  meetings: readonly VaultMeetingSummary[],
): string {
  // The digest would skip an archived entity yet still list whatever it links to, so the digest
  // isn't asked at all.
  const profile = entity.archived ? EMPTY_VAULT : vaultDigest(singleEntityStore(store, entity))
  // Read from the full store, because the reduced one has its facts emptied.
  const facts = Object.values(store.facts)
    .filter(({ subjectId }) => subjectId === entity.id)
    .map(({ predicate, object }) => `- ${predicate} ${object}`)
  const prior = priorMeetingsWith(entity, meetings).map(
    ({ title, date, summary }) =>
      `- ${title} (${date})${summary ? ` — ${summary.replace(/\s+/g, ' ').slice(0, 240)}` : ''}`,
  )
  const section = (heading: string, lines: string[]) => (lines.length > 0 ? [heading, ...lines] : [])
  return [
    `## ${entity.name}`,
    ...section('Profile:', profile && profile !== EMPTY_VAULT ? [profile] : []),
    ...section('Known facts:', facts),
    ...section(`Prior meetings with ${entity.name}:`, prior),
  ].join('\n')
}

/** Only the entity, its own relationships and what they point to. */
function singleEntityStore(store: VaultStore, entity: VaultEntity): VaultStore {
  const links = Object.values(store.relationships).filter(({ fromId }) => fromId === entity.id)
  // Targets are kept so that the entity's line can name them, which also gives each organisation
  // or person among them a line of its own. Their own relationships stay out.
  const entities = distinctValues([entity, ...links.map(({ toId }) => entityById(store, toId))])
  const byId = <T extends { id: string }>(records: T[]) =>
    Object.fromEntries(records.map(record => [record.id, record]))
  return { ...store, entities: byId(entities), relationships: byId(links), facts: {} }
}

/**
 * Names that are too short would match by chance, so callers set a minimum, counted without outer
 * spaces: 2 for a question, 3 for meeting texts.
 */
function namesOf({ name, aliases }: VaultEntity, shortest: number): string[] {
  return [name, ...aliases].filter(known => known.trim().length >= shortest)
}
