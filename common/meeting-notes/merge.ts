import type { NotesSection } from '../meeting.ts'
import type { NotesReply } from './reply.ts'

let counter = 0

function newNotesId(prefix: 'ns' | 'nb'): string {
  counter = (counter + 1) % 1_000_000_000
  return `${prefix}-${Date.now().toString(36)}-${counter.toString(36)}`
}

/**
 * The notes after a reply, whose topic numbers all refer to the list as the model saw it. A rewritten topic keeps its
 * id but its bullets get new ones, which tells the translation what it has to do again.
 */
export function applyNotesReply(
  sections: NotesSection[],
  headline: string | null,
  reply: NotesReply,
  nowMs: number,
): { sections: NotesSection[]; headline: string | null } {
  if (reply.noChange) return { sections, headline }
  const slots: Array<NotesSection | null> = [...sections]
  const added: NotesSection[] = []
  const empty = (index: number) => {
    if (sections[index]) slots[index] = null
  }
  for (const { replaces, title, removes = [], deleted, ...topic } of reply.topics) {
    const index = replaces ?? -1
    if (deleted) {
      empty(index)
      continue
    }
    const bullets = topic.bullets.map(bullet => ({ ...bullet, id: newNotesId('nb'), at: nowMs }))
    const old = slots[index] ?? sections[index]
    if (old) {
      removes.forEach(empty)
      slots[index] = { id: old.id, title: title || old.title, bullets }
    } else added.push({ id: newNotesId('ns'), title, bullets })
  }
  return {
    sections: [...slots.filter(slot => slot !== null), ...added],
    headline: reply.headline ?? headline,
  }
}
