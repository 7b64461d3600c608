/*
 * Turns a parsed model reply into pending suggestions for one note, without storing anything. A
 * generator walks the reply in a fixed order, from title to tags, resolves its keys to known
 * records and withholds what the note already has. The loop around it then drops what the user has
 * decided before and what the reply repeats. Texts are compared in folded form, so case, spacing
 * and character width make no difference. A chip gets its id and status only after passing both
 * steps.
 */
import type { VaultStore } from '../../../../common/identity/vault-store.ts'
import type { NoteSuggestionChip } from '../../../../common/memory/notes.ts'
import type { SuggestedNote } from '../../../../common/notes/apply-suggestion.ts'
import { extractNoteLinks } from '../../../../common/notes/note-links.ts'
import { parseNoteDocument, serializeInline } from '../../../../common/notes/note-markup.ts'
import { planSpeakerResolution } from '../../../../common/speakers/speaker-plan.ts'
import { newId } from '../../db/ids.ts'
import type { SuggestionKeys } from '../../prompts/note-suggestion-prompt.ts'
import { jaccardScore, promiseTerms, SAME_PROMISE } from '../../rules/promise-terms.ts'
import { haveSameMarks } from '../../rules/same-promise.ts'
import type { NoteSuggestionReply } from './reply.ts'

interface ChipInput {
  reply: NoteSuggestionReply
  keys: SuggestionKeys
  note: SuggestedNote
  store: VaultStore
  profileName: string | null
  decided: readonly NoteSuggestionChip[]
}

/**
 * The conditional applies Omit to each member of the union in turn; a plain Omit would keep only
 * the shared keys and lose the tie between kind and value.
 */
type Unsaved<Chip> = Chip extends unknown ? Omit<Chip, 'id' | 'status'> : never
type Candidate = Unsaved<NoteSuggestionChip>

/** What the reply adds to the note, without anything the user has decided before. */
export function noteSuggestionChips(input: ChipInput): NoteSuggestionChip[] {
  // Starts with the decided keys and grows with the reply's own, so one set stops both kinds of
  // repeat.
  const seen = new Set(input.decided.map(chipKey))
  const chips: NoteSuggestionChip[] = []
  for (const chip of candidates(input)) {
    if (!seen.has(chipKey(chip)) && !input.decided.some(known => isReworded(chip, known)))
      chips.push({ id: newId('sg'), ...chip, status: 'pending' })
    seen.add(chipKey(chip))
  }
  return chips
}

/** The model writes titles and tasks itself, in other words each time. */
function isReworded(chip: Candidate, known: NoteSuggestionChip): boolean {
  // One dismissed title ends title suggestions for this note, however the new one is worded.
  if (chip.kind === 'title') return known.kind === 'title' && known.status === 'dismissed'
  if (chip.kind !== 'task' || known.kind !== 'task') return false
  const [terms, others] = [chip, known].map(({ label }) => promiseTerms(label, []))
  // Owner and due date are not compared: a decided task that returns with another date still
  // counts as the same.
  return (
    jaccardScore(terms!, others!) >= SAME_PROMISE &&
    haveSameMarks({ text: chip.label }, { text: known.label })
  )
}

function* candidates(input: ChipInput): Generator<Candidate> {
  const { reply, keys, note } = input
  const links = extractNoteLinks(note.markdown)
  if (reply.title && !note.title?.trim())
    yield { kind: 'title', label: reply.title, value: { title: reply.title } }

  const project = keys.projects.get(reply.project ?? '')
  if (project && project.id !== note.projectId)
    yield { kind: 'project', label: project.name, value: { projectId: project.id, name: project.name } }

  for (const { key, name, text } of reply.people) {
    const person = contactOf(input, key, name)
    if (person && !links.entityIds.includes(person.entityId))
      yield { kind: 'person', label: person.name, value: { ...person, text } }
  }

  for (const { id, title, date } of reply.meetings.flatMap(key => keys.meetings.get(key) ?? [])) {
    if (!links.meetingIds.includes(id))
      yield { kind: 'meeting', label: title, value: { meetingId: id, title, date } }
  }

  const listed = checklistTexts(note.markdown)
  // The cut comes before the checklist test, so a task that is already listed uses up one of the
  // five.
  for (const task of reply.tasks.slice(0, 5)) {
    const text = task.text.replace(/\s+/g, ' ').slice(0, 300)
    const owner = contactOf(input, task.owner, null)
    const value = { text, ownerId: owner?.entityId ?? null, ownerName: owner?.name ?? null, due: task.due }
    if (!listed.includes(fold(text))) yield { kind: 'task', label: text, value }
  }

  for (const word of reply.tags.slice(0, 3)) {
    // "##Q3 Plan" becomes "Q3-Plan"; a word made only of hash signs ends up empty and is dropped
    // below.
    const tag = word.replace(/^#+/, '').replace(/\s+/g, '-').slice(0, 40)
    if (tag && !fold(note.markdown).includes(`#${fold(tag)}`))
      yield { kind: 'tag', label: tag, value: { tag } }
  }
}

function contactOf({ keys, store, profileName }: ChipInput, key: string | null, name: string | null) {
  const listed = keys.people.get(key ?? '')
  const label = listed?.name ?? name ?? ''
  const [match] = planSpeakerResolution({
    speakers: [{ id: 0, label, entityId: listed?.id }],
    store,
    profileName,
  })
  // Any plan other than a link to a known entity gives null: a person then gets no chip, while a
  // task is still offered without an owner.
  if (match?.action !== 'link') return null
  return { entityId: match.entityId, name: store.entities[match.entityId]?.name ?? label }
}

function checklistTexts(markdown: string): string[] {
  // Only plain text parts are compared, so a link inside a checklist line does not count as part
  // of its wording.
  return parseNoteDocument(markdown)
    .lines.filter(line => line.type === 'task')
    .map(({ inline }) => fold(serializeInline(inline.filter(part => part.t === 'text'))))
}

function chipKey({ kind, value }: Candidate): string {
  // The order matters: a meeting's value also has a title and a person's a text, but their ids
  // must decide. A task "Call Ana" gives "task:call ana".
  const { entityId, meetingId, projectId, tag, title, text }: Record<string, string | null> = value
  return `${kind}:${fold(entityId ?? meetingId ?? projectId ?? tag ?? title ?? text ?? '')}`
}

function fold(text: string): string {
  return text.normalize('NFKC').replace(/\s+/g, ' ').trim().toLowerCase()
}
