/*
 * Tests how note Markdown becomes plain text, titles and previews, how a name in it becomes a
 * mention, and how a conflict copy is named. The cases are short strings that share no state.
 */
import { expect, test } from 'vitest'
import { mentionFirstOccurrence } from './apply-suggestion.ts'
import { conflictCopyTitle } from './note-conflict.ts'
import { parseNoteDocument, serializeNoteLine } from './note-markup.ts'
import { noteMarkdownToPlainText, notePreview, noteTitleFromMarkdown } from './note-text.ts'

// An entity of eight digits stays as written: the stripping decodes six at most, which keeps the
// number within what String.fromCodePoint accepts.
test.each([
  ['## **Plan** for @[person:a_b|_Ann_ \\] B]', 'Plan for _Ann_ ] B'],
  [
    '  - [x] send [[meeting:m1]] due:2028-02-29\r\n\n\n\n> [site](http://x) `a`',
    'send m1 due:2028-02-29\n\nsite a',
  ],
  ['1. x `&#99999999;`\n\n    ```sh\n    npm i\n    ```', 'x &#99999999;\n\n    npm i'],
  [
    '<bob@example.com> or <https://a.example/b?c> in `Map<a::b>`',
    'bob@example.com or https://a.example/b?c in Map<a::b>',
  ],
  ['\\[[note:n1|]] and snake_case_name', '[[note:n1|]] and snake_case_name'],
])('%j survives parsing, and reads as plain text', (markdown, plain) => {
  expect(parseNoteDocument(markdown).lines.map(serializeNoteLine).join('\n')).toBe(markdown)
  expect(noteMarkdownToPlainText(markdown)).toBe(plain)
})

// Null stands for a text where the name occurs only inside a longer one. Japanese may follow a
// name without a space.
test.each([
  ['Annual budget and Benefits: ask Ann and Ben', 'Annual budget and Benefits: ask @[person:x|Ann] and Ben'],
  ['Anné, Ann', 'Anné, @[person:x|Ann]'],
  ['Annさんに聞く', '@[person:x|Ann]さんに聞く'],
  ['Anna', null],
  ['Ann-Marie', null],
  [
    'https://x.org/Ann [Ann](a) mail@Ann.org Ann-san',
    'https://x.org/Ann [Ann](a) mail@Ann.org @[person:x|Ann]-san',
  ],
])('a mention takes the whole word: %s', (markdown, expected) => {
  expect(mentionFirstOccurrence(markdown, 'Ann', 'person:x')).toBe(expected)
})

test('titles come from the first line that says something, and a copy is marked once', () => {
  // The last space within 18 characters is at index 15, past half of 18, so the cut falls there
  // and the trailing comma goes.
  expect(noteTitleFromMarkdown('---\n# Budget, hiring, and the rest', 18)).toBe('Budget, hiring…')
  expect(notePreview({ markdown: 'Steps\n\n```sh\nnpm start\n```' })).toBe('npm start')
  expect(conflictCopyTitle(conflictCopyTitle('', 'ja'), 'en')).toBe('無題（競合したコピー）')
})
