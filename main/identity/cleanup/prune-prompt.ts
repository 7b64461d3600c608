/*
 * Builds the prompt that asks a model what to prune, and reads its reply. Every entity becomes one
 * line with its attributes, its links in both directions and its provenance. Incoming links and
 * provenance are grouped once for the whole store, and the functions that come back are then asked
 * for each entity. The lines are built from names and not ids, so the reply refers to entries by
 * name.
 */
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultEntity, VaultStore } from '../../../common/identity/vault-store.ts'
import { parseLlmList } from '../../../common/language-model/model-json.ts'
import { distinctValues, isRecord } from '../../../common/values.ts'
import { attributeText, outgoingLinks, ownerProfileBlock } from '../model/vault-digest.ts'

export function buildVaultPrunePrompt(store: VaultStore): string {
  const linksOf = outgoingLinks(store, () => '?')
  const linksTo = incomingLinks(store)
  const provenanceOf = provenance(store)
  const entries = Object.values(store.entities).map(entity => {
    const { id, name, kind } = entity
    const { role, ...others } = entity.attributes
    const links = distinctValues([linksOf(id), linksTo(id)]).join(', ')
    // Parts without content are falsy and get filtered out, so an entry without a role or links
    // has no stray dash or empty brackets.
    return [
      `- ${name} (${kind})`,
      role && `— ${role}`,
      attributeText(others) && `— ${attributeText(others)}`,
      links && `[${links}]`,
      provenanceOf(entity),
    ]
      .filter(Boolean)
      .join(' ')
  })
  // The fields "name" and "reason" asked for in the last line are the ones parsePruneReply reads:
  // change them together.
  return [
    `You prune a personal CRM (the "Vault") down to only the people and organisations of this user's professional world.`,
    ownerProfileBlock(store.profile),
    '',
    'KEEP: the user, their own company and projects, their clients, colleagues and partners, and the people they personally work with or meet.',
    'REMOVE:',
    '- TEST / DEMO DATA: obviously invented placeholder people and demo companies ("John Doe", "Test User", "Example Corp"), and entries whose only context is a test recording. These are the highest-priority removals.',
    '- NON-ENTITIES: tasks, tools, product names and generic words filed as a person.',
    '- PASSING MENTIONS: public companies, competitors, news outlets and anyone only mentioned as an example, without a working relationship.',
    '- DUPLICATES: obvious duplicates of a kept entry; keep the more complete one.',
    'Be conservative with plausible real people (keep them when unsure) and aggressive with test data and non-entities.',
    '',
    'Current entries:',
    ...entries,
    '',
    'Return ONLY JSON: {"remove":[{"name":"the exact name as written above","reason":"a short reason"}]}, or {"remove":[]} when nothing should go.',
  ].join('\n')
}

/** A client is mostly known by who works there. */
function incomingLinks(store: VaultStore): (id: string) => string {
  // Grouped by target, so each entry finds its links without a pass over all relationships. At
  // most eight are named, which keeps a much-linked client from filling the prompt. A source that
  // isn't in the store shows as "?".
  const links = Map.groupBy(Object.values(store.relationships), ({ toId }) => toId)
  return id =>
    (links.get(id) ?? [])
      .slice(0, 8)
      .map(({ fromId, type }) => `${entityById(store, fromId)?.name ?? '?'} ${type} it`)
      .join(', ')
}

/** Where an entry comes from: meetings, and the user's own word. */
function provenance(store: VaultStore): (entity: VaultEntity) => string {
  const facts = Map.groupBy(Object.values(store.facts), ({ subjectId }) => subjectId)
  // Holds two sorts of keys: entity ids from facts and relationships, and "kind|name key" from the
  // audit, whose upsert entries are matched by kind and name. Any source but "meeting" counts as
  // the user's word. A relationship vouches for both its ends.
  const stated = new Set([
    ...Object.values(store.facts).flatMap(({ subjectId, source }) => (source === 'meeting' ? [] : subjectId)),
    ...Object.values(store.relationships).flatMap(({ fromId, toId, source }) =>
      source === 'meeting' ? [] : [fromId, toId],
    ),
    ...store.audit.flatMap(({ source, op }) =>
      op.op === 'upsertEntity' && source !== 'meeting' ? `${op.kind}|${normalizeNameKey(op.name)}` : [],
    ),
  ])
  return ({ id, kind, name, notes, meetingIds, attendedMeetingIds = [] }) => {
    const learnedIn = (facts.get(id) ?? []).map(({ sourceMeetingId }) => sourceMeetingId)
    // A meeting counts once however often it turns up: m1 and m2 in meetingIds, m2 attended and a
    // fact from m3 make 3.
    const meetings = distinctValues([...meetingIds, ...attendedMeetingIds, ...learnedIn]).length
    const isStated = notes.trim() !== '' || stated.has(id) || stated.has(`${kind}|${normalizeNameKey(name)}`)
    const sources = [
      meetings > 0 && `from ${meetings} meeting(s)`,
      isStated && 'entered or confirmed by the user',
    ]
    // An entry with neither source says so in words, which gives the model a sign to weigh instead
    // of empty braces.
    return `{${sources.filter(Boolean).join(', ') || 'no meeting provenance'}}`
  }
}

/**
 * Takes bare names as well as objects, because a model doesn't always keep to the shape it was
 * asked for. Entries without a text name are dropped, and a missing reason becomes empty text.
 */
export function parsePruneReply(reply: string): Array<{ name: string; reason: string }> {
  return parseLlmList(reply, 'name').flatMap(entry => {
    if (typeof entry === 'string') return [{ name: entry, reason: '' }]
    return isRecord(entry) && typeof entry.name === 'string'
      ? [{ name: entry.name, reason: String(entry.reason ?? '') }]
      : []
  })
}
