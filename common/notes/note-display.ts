/*
 * Works out the words that a part of a note line shows. Links and mentions are looked up through
 * the caller's resolvers, and the label stored in the note is the fallback.
 */
import type { InlinePart } from './note-markup.ts'

type RefResolution = { status: 'ok'; label: string } | { status: 'deleted' } | { status: 'unknown' }
export type RefResolvers = Partial<Record<'entity' | 'meeting' | 'note', (id: string) => RefResolution>>

/** `muted`: a token whose target was deleted. `pending`: one whose target isn't known yet. */
type DisplayPart =
  | { t: 'text'; text: string; muted: boolean }
  | { t: 'due'; date: string }
  | { t: 'link'; kind: 'meeting' | 'note'; id: string; label: string; pending: boolean }
  | { t: 'mention'; id: string; label: string; pending: boolean }

type Reference = Extract<InlinePart, { id: string }>

function resolveInlineRef(resolvers: RefResolvers | undefined, part: Reference): RefResolution {
  // Without a resolver for the kind, the target is unknown rather than deleted, so it stays a
  // reference.
  return resolvers?.[part.t === 'mention' ? 'entity' : part.kind]?.(part.id) ?? { status: 'unknown' }
}

export function inlinePartText(part: InlinePart, resolvers?: RefResolvers): string {
  const shown = displayPart(part, resolvers)
  if (shown.t === 'due') return `due:${shown.date}`
  return shown.t === 'text' ? shown.text : shown.label
}

function displayPart(part: InlinePart, resolvers: RefResolvers | undefined): DisplayPart {
  if (part.t === 'text') return { ...part, muted: false }
  if (part.t === 'due') return part
  // Without a label the id is shown from after its first colon: "person:7" gives "7", and an id
  // without a colon is shown whole.
  const own = part.label?.trim() ? part.label : part.id.slice(part.id.indexOf(':') + 1)
  const target = resolveInlineRef(resolvers, part)
  // The old words remain, but as plain text without an id.
  if (target.status === 'deleted') return { t: 'text', text: own, muted: true }
  // The target's present name wins over the label in the note unless it is blank.
  const label = target.status === 'ok' && target.label.trim() ? target.label : own
  return { ...part, label, pending: target.status === 'unknown' }
}
