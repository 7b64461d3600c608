/*
 * Suggests a title, project, people, meetings and tasks for a note, as JSON. The note comes from
 * the user's message and the directory from the system prompt, and both are matched by plain text
 * and patterns.
 */
import { noteMarkdownToPlainText } from '../../../common/notes/note-text.ts'
import type { ReplyForm } from '../reply-forms.ts'
import { withoutEnd } from '../spoken-lines.ts'
import { subjectOf } from './title.ts'

const DUTY = /\b(?:must|needs? to|ha(?:s|ve) to|will|should|remember to|todo)\b|必要|までに|なければ/i

/** Names of the directory that stand in the note, and sentences that sound like a duty. Rules find no tags. */
export const noteSuggestions: ReplyForm = {
  name: 'note_suggestions',
  asks: ({ user }) => user.endsWith('Suggest for this note. JSON only.'),
  reply: ({ system, user }) => {
    const markdown = user.split('\n').slice(2, -2).join('\n')
    const text = noteMarkdownToPlainText(markdown)
    // Checkbox items are tasks already, so they are cut before sentences are searched for duties.
    // Names in them still count, because `text` keeps them.
    const prose = noteMarkdownToPlainText(markdown.replace(/^[ \t]*[-*+] \[[ xX]\].*$/gm, ''))
    const sentences = prose.split(/(?<=[.!?])\s+|(?<=。)|\n/).filter(sentence => sentence.trim())
    // From "P3 Ana Lima (also: Ana)" it takes P3 and "Ana Lima"; the other names are not looked
    // for. Hits come in the directory's order, so a task with two people gets the one listed
    // first.
    const named = (letter: string, within: string) =>
      [...system.matchAll(/^([PJM]\d+) (?:\d{4}-\d\d-\d\d )?(.+?)(?: \(also: .*)?$/gm)]
        .map(([, key = '', text = '']) => ({ key, text }))
        .filter(({ key, text }) => key.startsWith(letter) && within.includes(text))
    return JSON.stringify({
      title: subjectOf(sentences[0] ?? ''),
      project: named('J', text)[0]?.key,
      people: named('P', text),
      meetings: named('M', text),
      tasks: sentences
        .filter(sentence => DUTY.test(sentence))
        .map(sentence => ({
          text: withoutEnd(sentence),
          owner: named('P', sentence)[0]?.key,
          due: /\d{4}-\d\d-\d\d/.exec(sentence)?.[0],
        })),
    })
  },
}
