/*
 * Feeds long runs of one repeated piece to functions that read text from users and models, and
 * compares the time for a short run with that for one ten times as long. A reader whose time grows
 * much faster than the text fails.
 */
import { expect, test } from 'vitest'
import { buildCitations } from '../common/answers/citations.ts'
import { removeFillers } from '../common/dictation/text/fillers.ts'
import { parseLlmJson } from '../common/language-model/model-json.ts'
import { parseNotesReply } from '../common/meeting-notes/reply.ts'
import { noteDisplayTitle, noteMarkdownToPlainText, notePreview } from '../common/notes/note-text.ts'
import { generatePlainTextTranscript } from '../common/transcript/transcript-text.ts'
import { cleanTitle } from '../main/ai/summary-prompt.ts'
import { parseSuggestions } from '../main/meeting-chat/suggestions.ts'
import { citeNotes } from '../main/memory/answers/answer-notes.ts'

/**
 * Mostly signs that open or close something in a text, so that a run of them makes a reader look
 * for an end that doesn't come.
 */
const PIECES = [
  ' ',
  '\n',
  '[',
  ']',
  '![',
  '[](',
  '[1] ',
  '”',
  '.',
  '#',
  '*',
  '`',
  ', ',
  '(S1',
  'u',
  'um ',
  '@[person:a|',
  '[[note:a|',
  '{',
  '"',
]

test.each<[string, (text: string) => unknown]>([
  [
    'a transcript',
    text => generatePlainTextTranscript([{ id: 'a', speaker_id: 1, text, start: 0, end: 1 } as never], []),
  ],
  ['the text of a note', noteMarkdownToPlainText],
  ['the title and preview of a note', markdown => noteDisplayTitle({ markdown }) + notePreview({ markdown })],
  ['a dictation', removeFillers],
  ['a title from a model', cleanTitle],
  ['notes from a model', text => parseNotesReply(`## A\n- ${text}`, [], null)],
  ['JSON from a model', parseLlmJson],
  ['an answer from a model', text => buildCitations(text, new Map())],
  ['an answer with notes', text => citeNotes(text, [])],
  ['suggestions from a model', parseSuggestions],
])('%s takes no longer for what repeats', (_, read) => {
  for (const piece of PIECES) {
    const secondsFor = (length: number) => {
      // The control character and letter at the end keep the run from reaching the end of the
      // text. For '![' and 10,000 characters the piece is repeated 5,000 times.
      const text = `a${piece.repeat(Math.ceil(length / piece.length))}\u0001a`
      // Processor time of this process, in microseconds, so that waiting for other programs
      // doesn't count.
      const { user } = process.cpuUsage()
      read(text)
      return (process.cpuUsage().user - user) / 1e6
    }
    // where the time grows with the square, ten times the text takes a hundred times as long, on any computer;
    // half a second is for the compiler and the memory
    const limit = 30 * secondsFor(10_000) + 0.5
    // The piece stands on both sides only so that a failure shows which one was slow.
    expect([piece, secondsFor(100_000) < limit]).toEqual([piece, true])
  }
})
