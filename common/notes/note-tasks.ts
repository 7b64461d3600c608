import type { NoteTask } from '../memory/notes.ts'
import { linksOf } from './note-links.ts'
import { parseNoteDocument, parseNoteLine, serializeNoteLine } from './note-markup.ts'
import { notePlainLine } from './note-text.ts'

export type TaskLine = Omit<NoteTask, 'noteId' | 'noteTitle' | 'noteUpdatedAt'>

export function parseTaskLines(markdown: string): TaskLine[] {
  if (!markdown.includes('[')) return []
  return parseNoteDocument(markdown).lines.flatMap((task, line) => {
    if (task.type !== 'task') return []
    const { inline } = task
    const owner = inline.filter(part => part.t === 'mention').find(({ id }) => id.startsWith('person:'))
    const text = notePlainLine({ ...task, inline: inline.filter(part => part.t !== 'due') })
    return {
      line,
      done: task.check !== ' ',
      text: text.replace(/\s{2,}/g, ' '),
      ownerId: owner?.id ?? null,
      ownerLabel: owner?.label ?? null,
      due: inline.find(part => part.t === 'due')?.date ?? null,
      meetingIds: linksOf(inline).meetingIds,
    }
  })
}

/** A task as it is quoted, whatever words of it the model quotes: its date tells later whether the user has moved it. */
export const lineOf = ({ text, due }: TaskLine) => text.slice(0, 200) + (due ? ` due:${due}` : '')

/** Changes nothing when that line is no task. */
export function setTaskDone(markdown: string, line: number, done: boolean): string {
  const lines = markdown.split('\n')
  const task = parseNoteLine(lines[line] ?? '')
  if (task.type !== 'task' || (task.check !== ' ') === done) return markdown
  lines[line] = serializeNoteLine({ ...task, check: done ? 'x' : ' ' })
  return lines.join('\n')
}
