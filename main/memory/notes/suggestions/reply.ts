import { parseLlmJson, trimClip } from '../../../../common/language-model/model-json.ts'
import { isValidIsoDate } from '../../../../common/notes/note-markup.ts'
import { isRecord, listOf } from '../../../../common/values.ts'

export type NoteSuggestionReply = NonNullable<ReturnType<typeof parseNoteSuggestionReply>>

/** Null without a JSON object; fields of the wrong form are left out. */
export function parseNoteSuggestionReply(text: string) {
  const reply = parseLlmJson(text)
  if (!reply) return null
  const records = (value: unknown) => listOf(value).filter(isRecord)
  return {
    title: trimClip(reply.title, 120),
    project: trimClip(reply.project),
    tags: listOf(reply.tags).flatMap(tag => trimClip(tag) ?? []),
    people: records(reply.people)
      .map(({ key, name, text }) => ({ key: trimClip(key), name: trimClip(name), text: trimClip(text) }))
      .filter(({ key, name }) => key || name),
    meetings: records(reply.meetings).flatMap(({ key }) => trimClip(key) ?? []),
    tasks: records(reply.tasks).flatMap(task => {
      const [text, due] = [trimClip(task.text), trimClip(task.due)]
      return text ? { text, owner: trimClip(task.owner), due: due && isValidIsoDate(due) ? due : null } : []
    }),
  }
}
