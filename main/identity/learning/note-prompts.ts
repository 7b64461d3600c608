/*
 * Writes the two prompts for notes: one for a free description of people and companies, the other
 * for the edited notes of a single entry. Both list the entries already in the vault through the
 * same helper, so that the model reuses names instead of inventing variants, and both end with the
 * note itself. The second also shows the entry's present details, facts and connections, against
 * which the note is to be read.
 */
import { nameWords } from '../../../common/identity/name-key.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultEntity, VaultStore } from '../../../common/identity/vault-store.ts'
import { attributeText, outgoingLinks } from '../model/vault-digest.ts'
import { ARRAY_ONLY, NO_NESTING, ownershipLine, SHAPES } from './prompt-parts.ts'

/**
 * Limits only what the model reads: of a longer note the first 4,000 characters go into the
 * prompt.
 */
const NOTE_CHARS = 4_000

/** What tells people of one first name apart stands beside them, since a note may say "Uri from Kiefer". */
function knownEntries(store: VaultStore, entities: VaultEntity[]): string[] {
  const linksOf = outgoingLinks(store, () => '?')
  // Grouped by the first word of the name alone, so Anna Berg and Anna Vik count as namesakes
  // although their full names differ.
  const namesakes = Map.groupBy(entities, ({ name }) => nameWords(name)[0])
  const entries = entities.map(({ id, name, kind, attributes }) => {
    // The group is there for certain, as each entity was put into one by the same key. It has more
    // than one member only if another entry shares the first word.
    const shared = namesakes.get(nameWords(name)[0])!.length > 1
    // A single Lea stays "Lea Sommer (person)", which keeps the list short. One of two Uris
    // becomes "Uri Katz (person; id: person:uri-katz; works_at Kiefer Druck)", and the empty
    // attribute text is filtered out so that no stray semicolon remains.
    const details = shared ? [`id: ${id}`, attributeText(attributes), linksOf(id)] : []
    return `${name} (${[kind, ...details].filter(Boolean).join('; ')})`
  })
  return [
    'OTHER ENTRIES ALREADY IN THE VAULT (use these exact names when linking; upsert only entities that are not in this list). When several share a name, write the id of the one whom the note means, or only the name when the note does not tell which:',
    entries.join(', ') || '(none)',
  ]
}

/**
 * The whole vault is listed here, since a free note belongs to no entry yet. The caller trims the
 * note and does not call this for an empty one.
 */
export function buildNoteOpsPrompt(note: string, store: VaultStore): string {
  return [
    'The user spoke or typed a short note specifically to describe a person, a company or a relationship that they want remembered. It is not incidental talk, so extract everything that it clearly states.',
    ownershipLine(store.profile) ?? "The Vault is this user's personal CRM.",
    '',
    'CAPTURE:',
    '- Every named person or organisation, as an upsertEntity.',
    '- The relationship between them, as an addRelationship with "works_at", "client_of", "partner_of" or another short snake_case verb.',
    '- Concrete stated facts (contract terms, amounts, how they met, dates, roles), as a setFact with a short snake_case predicate and the value as its object: {"op":"setFact","subject":"Norvale","predicate":"contract_amount","object":"$12,000"}.',
    "- A role or title, as the role attribute of the person's upsertEntity.",
    '',
    'Do not invent anything. For a vague note that names nobody, return [].',
    '',
    ...knownEntries(store, Object.values(store.entities)),
    '',
    `${ARRAY_ONLY} The allowed shapes:`,
    SHAPES.upsertEntity,
    SHAPES.setAttribute,
    SHAPES.addRelationship('"…"'),
    SHAPES.setFact,
    SHAPES.addNote,
    SHAPES.setProfile,
    NO_NESTING,
    'Example: "I am working with Omar Reyes on the Lumo brand, the contract is 8,000 euros a month."',
    '[{"op":"upsertEntity","kind":"org","name":"Lumo"},{"op":"upsertEntity","kind":"person","name":"Omar Reyes"},{"op":"addRelationship","from":"Omar Reyes","to":"Lumo","type":"works_at"},{"op":"setFact","subject":"Lumo","predicate":"contract_amount","object":"8,000 euros a month"}]',
    '',
    'NOTE (verbatim, from voice or typed text):',
    note.slice(0, NOTE_CHARS),
  ].join('\n')
}

export function buildEntryNotesPrompt(entity: VaultEntity, store: VaultStore, note: string): string {
  const { id, name, kind } = entity
  // The name is put into JSON examples below, so a quotation mark or backslash in it has to be
  // escaped, or the model would be shown broken JSON.
  const quoted = JSON.stringify(name)
  // A link may point to an entry that is not in the store; it is then shown with a question mark
  // instead of breaking the prompt.
  const nameOf = (end: string) => entityById(store, end)?.name ?? '?'
  const facts = Object.values(store.facts)
    .filter(({ subjectId }) => subjectId === id)
    .map(({ predicate, object }) => `${predicate}: ${object}`)
  // Links in both directions count, so the notes of Acme show "Ben works_at Acme" just as Ben's
  // do. The direction stays readable because the name at the from end is written first.
  const connections = Object.values(store.relationships)
    .filter(({ fromId, toId }) => fromId === id || toId === id)
    .map(({ fromId, type, toId }) => `${nameOf(fromId)} ${type} ${nameOf(toId)}`)
  // The entry itself is left out of the list of others, as its state is given in full above them.
  // Empty details, facts or connections read "(none)", so that the model sees that nothing is
  // recorded.
  return [
    `The user edited the notes of one Vault entry, ${name} (${kind}). Turn what the note states into operations, so that the entry's details and connections reflect it.`,
    '',
    `CURRENT STATE of ${name}:`,
    `- details: ${attributeText(entity.attributes) || '(none)'}`,
    `- facts: ${facts.join('; ') || '(none)'}`,
    `- connections: ${connections.join('; ') || '(none)'}`,
    '',
    ...knownEntries(
      store,
      Object.values(store.entities).filter(other => other.id !== id),
    ),
    '',
    'CAPTURE from the note:',
    `- A role or title change: {"op":"setAttribute","entity":${quoted},"key":"role","value":"…"}; the same shape for details such as location, email or phone.`,
    `- A concrete fact: {"op":"setFact","subject":${quoted},"predicate":"short_snake_case","object":"…"}.`,
    `- Employment, affiliation or a relationship, to an organisation or a person: {"op":"addRelationship","from":${quoted},"to":"…","type":"works_at"|"client_of"|"partner_of"|a short snake_case type}, reusing the listed names.`,
    '- A genuinely new person or organisation: {"op":"upsertEntity","kind":"person"|"org","name":"…"} plus the relationship that links it.',
    `- Prose worth attaching: {"op":"addNote","entity":${quoted},"note":"…"}.`,
    '',
    'RULES:',
    '- Record only what the note clearly states.',
    '- When the note contradicts a current detail, the note wins: emit the setAttribute.',
    '- Use only upsertEntity, setAttribute, setFact, addRelationship, addNote and setProfile.',
    '- Return [] when the note holds nothing structural.',
    '',
    `${ARRAY_ONLY} ${NO_NESTING}`,
    '',
    `NOTE (verbatim) on ${name}:`,
    note.slice(0, NOTE_CHARS),
  ].join('\n')
}
