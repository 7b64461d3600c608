/*
 * Reads the model's answer into a reply of known shape, forgiving small departures from the
 * requested JSON. Lists and entries are first brought into one form, then each field is clipped or
 * dropped by itself, so one bad entry does not cost the rest.
 */
import { parseLlmJson, trimClip } from '../../../../common/language-model/model-json.ts'
import { isValidIsoDate } from '../../../../common/notes/note-markup.ts'
import { isRecord, listOf } from '../../../../common/values.ts'

export type NoteSuggestionReply = NonNullable<ReturnType<typeof parseNoteSuggestionReply>>

/** Null without a JSON object; fields of the wrong form are left out. */
export function parseNoteSuggestionReply(text: string) {
  const reply = parseLlmJson(text)
  if (!reply) return null
  return {
    title: trimClip(reply.title, 120),
    project: keyIn(reply.project),
    tags: listOf(reply.tags).flatMap(tag => trimClip(tag) ?? []),
    people: entries(reply.people, 'key')
      .map(({ key, name, text }) => ({ key: keyIn(key), name: trimClip(name), text: trimClip(text) }))
      .filter(({ key, name }) => key || name),
    meetings: entries(reply.meetings, 'key').flatMap(({ key }) => keyIn(key) ?? []),
    tasks: entries(reply.tasks, 'text').flatMap(task => {
      // A task without text is dropped, but an invalid due date only becomes null.
      const [text, due] = [trimClip(task.text), trimClip(task.due, 10)]
      return text ? { text, owner: keyIn(task.owner), due: due && isValidIsoDate(due) ? due : null } : []
    }),
  }
}

/** Models shorten {"key":"M1"} to "M1". */
function entries(value: unknown, field: string): Array<Record<string, unknown>> {
  // A bare string is put under the given field, so a task written as plain text becomes its own
  // text entry.
  return listOf(value).map(entry => (isRecord(entry) ? entry : { [field]: entry }))
}

/** "P3", also from "[p3]", "P3 Ana" and {"key":"P3"}. */
function keyIn(value: unknown): string | null {
  const written = trimClip(isRecord(value) ? value.key : value)
  // Writing without such a key is returned as it stands, and the later lookup decides whether it
  // means anything.
  return /\b[PJM]\d+\b/i.exec(written ?? '')?.[0].toUpperCase() ?? written
}
