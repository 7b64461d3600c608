/*
 * Answers extraction requests by reading the prompt's own text with regular expressions, for
 * transcripts and for notes. Both ways cut the text into sentences, add who speaks, who listens
 * and which day it is, and hand each sentence to findEntries; replyOf then sorts the entries into
 * one JSON object. The summary of a contact goes another way and only rewords lines of the prompt
 * as plain text. A change in the prompts' wording must be matched in these patterns.
 */
import { withoutBoxes } from '../../../common/notes/note-text.ts'
import type { ReplyForm } from '../reply-forms.ts'
import { tellingSentences } from '../spoken-lines.ts'
import { type Entry, findEntries, type Sentence } from './extraction-rules.ts'

const TRANSCRIPT_LINE = /^u(\d+) \[[\d:]+\] ([^:\n]{1,80}): (.+)$/gm
/**
 * No entry can belong to "gists", so that list stays empty in the reply.
 */
const LISTS = ['items', 'relations', 'people', 'projects', 'completions', 'reminders', 'gists'] as const

/** What a few plain rules find in a transcript window; every entry quotes its own sentence. */
export const extraction: ReplyForm = {
  name: 'extraction',
  asks: ({ user }) => user.startsWith('MEETING: ') && user.endsWith('Extract now.'),
  reply: ({ user }) => {
    // two of a voice that was split
    const selves = [...user.matchAll(/^- (.+?) = the user(?: \((.+)\))?; use subject/gm)]
    // Labels of other speakers serve as their names; only "self" has to be looked up, in the first
    // of the user's lines.
    const nameOf = (speaker: string) => (speaker === 'self' ? (selves[0]?.[2] ?? 'The user') : speaker)
    const day = / on (\d{4}-\d\d-\d\d)(?: \(window.*)?$/m.exec(user)?.[1] ?? ''
    const openPromises = [...user.matchAll(/^(C\d+) \(.{10}\) (.+)$/gm)].map(([, key = '', text = '']) => ({
      key,
      text,
    }))
    // Each label of the user becomes "self", so a split voice counts as one person when the
    // speakers are counted below.
    const lines = [...user.matchAll(TRANSCRIPT_LINE)].map(([, n, label = '', text = '']) => ({
      number: Number(n),
      speaker: selves.some(([, own]) => own === label) ? 'self' : label,
      text,
    }))
    // Counted over all lines, before tellingSentences picks some, so somebody whose lines yield
    // nothing still counts as present.
    const present = [...new Set(lines.map(({ speaker }) => speaker))]
    return replyOf(
      tellingSentences(lines).flatMap(({ number, speaker, text, said }) => {
        // among several, nobody knows whom "you" means
        const [listener = null] = present.length === 2 ? present.filter(other => other !== speaker) : []
        const who = { speaker, name: nameOf(speaker), listener, listenerName: listener && nameOf(listener) }
        return findEntries({ ...who, line: number, text, said, day, openPromises })
      }),
    )
  },
}

/** The same rules for a note; what they don't know of a note about somebody becomes a fact about them. */
export const noteExtraction: ReplyForm = {
  name: 'note_extraction',
  asks: ({ user }) => user.includes('\nNOTE (line u1):\n') && user.endsWith('Extract now.'),
  reply: ({ user }) => {
    const about = /^THE NOTE IS ABOUT: (.+?)(?: \(\w+:.*\))?\. Pronouns/m.exec(user)?.[1] ?? null
    const note = /^<data kind="note".*\nu1 ([\s\S]*)\n<\/data>/m.exec(user)?.[1] ?? ''
    // The person the note is about stands in as the listener, so a promise in it has them as
    // counterparty.
    const author = {
      speaker: 'self',
      name: /^THE USER: (.+)$/m.exec(user)?.[1] ?? 'The user',
      listener: about,
      listenerName: about,
    }
    const day = /^TODAY: (.+)$/m.exec(user)?.[1] ?? ''
    // a ticked task promises nothing
    const open = withoutBoxes(note.replace(/^\[x\] .*$/gm, ''))
    // a date belongs to the sentence before it
    const sentences = open
      .split(/(?!\s*due:\d)(?:(?<=[.!?])\s+|(?<=。))|(?<=[.!?。]\s*due:[\d-]{10})\s+|\n/)
      .filter(text => text.trim().length > 3)
    return replyOf(
      sentences.flatMap(written => {
        const said = written.trim()
        // The date must end at a space or at the end of the text. It is cut from what the rules
        // read, but the quote in the evidence keeps it.
        const [date, due] = /\s*\bdue:(\d{4}-\d\d-\d\d)(?!\S)/.exec(said) ?? []
        const text = date ? said.replace(date, '') : said
        // With no open promises, a chase in a note makes no reminder, and a delivery has a null
        // commitment.
        const sentence: Sentence = { ...author, line: 1, text, said, day, openPromises: [], about }
        const entries = findEntries(sentence)
        // A written date replaces what findEntries read from words such as "by Friday", and
        // applies to each promise of the sentence.
        for (const { fields } of entries) if (due && fields.kind === 'commitment') fields.due = due
        return entries
      }),
    )
  },
}

/** The first facts about a contact, each as a sentence. */
export const entitySummary: ReplyForm = {
  name: 'consolidation',
  // Recognised by the system text alone. The reply drops the first two lines and the last one of
  // the user text, then takes up to four of those between.
  asks: ({ system }) => system.startsWith('Write two to four plain sentences about this '),
  reply: ({ user }) =>
    user
      .split('\n')
      .slice(2, -1)
      .slice(0, 4)
      .map(fact =>
        fact
          .replace(/^Now \(.*?\):/, 'Now:')
          .replace(/^User note: | \((?:current|\d{4}-.*)\)$/g, '')
          .replace(/(?<![.。!?])$/, '.'),
      )
      .join(' '),
}

/**
 * Each list gets its key even when empty, so the reply has the same shape whatever was found.
 * Undefined fields, such as the role of a job without one, vanish in JSON.stringify.
 */
function replyOf(entries: Entry[]): string {
  const lists = LISTS.map(name => [
    name,
    entries.filter(({ list }) => list === name).map(({ fields }) => fields),
  ])
  return JSON.stringify(Object.fromEntries(lists))
}
