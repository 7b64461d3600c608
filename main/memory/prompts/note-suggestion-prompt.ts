/*
 * Builds a prompt that asks for tidy-ups of one note: a title, tags, links and tasks. Contacts,
 * projects and meetings are numbered into keyed maps, listed under those keys in the system text,
 * and the same maps are returned so that the caller can look up the keys in the answer.
 */
import { dataBlock, dataGuardSentence } from '../../ai/data-block.ts'
import { dayOf } from '../db/times.ts'

interface Contact {
  id: string
  name: string
  aliases: string[]
}

export interface SuggestionDirectory {
  people: Contact[]
  projects: Contact[]
  /**
   * Listed without a limit, as are the contacts and projects.
   */
  meetings: Array<{ id: string; title: string; date: string }>
}

/** The model answers with these keys, so that no id passes through it. */
export type SuggestionKeys = {
  /**
   * One map for each list of the directory, from key to the full entry; a list added there is
   * required here too.
   */
  [List in keyof SuggestionDirectory]: Map<string, SuggestionDirectory[List][number]>
}

export function buildNoteSuggestionPrompt(input: {
  note: { title: string | null; markdown: string }
  directory: SuggestionDirectory
  today: string
}): { system: string; user: string; keys: SuggestionKeys } {
  const { note, directory, today } = input
  // The letters must agree with P#, J# and M# in the instructions below. They also keep the three
  // lists apart: P1 and J1 cannot be confused.
  const keys = {
    people: keyed('P', directory.people),
    projects: keyed('J', directory.projects),
    meetings: keyed('M', directory.meetings),
  }
  const system = [
    "You suggest tidy-ups for one of the user's notes. The user reviews each one; nothing is applied without their tap.",
    dataGuardSentence,
    `TODAY IS ${today}.`,
    'Return ONLY a JSON object with these optional fields:',
    '"title": a short title of at most 8 words in the language of the note, only when the note has no title.',
    '"tags": at most 3 short lower-case topic words, without "#".',
    '"project": the key (J#) of the one project the note is clearly about.',
    '"people": the people the note talks about or to, as objects with "key" (P#) and "text" (the words the note uses for them). Give a key only when the note clearly means that contact; a Japanese name in the note may be a contact named in English, and the reverse. Leave out people you are unsure of. Never the user.',
    '"meetings": objects with "key" (M#), for the meetings the note is clearly about.',
    '"tasks": at most 5 things someone must do that the note states and does not list as a task yet, as objects with "text", optional "owner" (P#) and optional "due" ("YYYY-MM-DD", only when the note gives a date or a weekday).',
    'Leave out a field when nothing fits. Never invent a key or a fact. Write every text in the language of the note.',
    section('CONTACTS', keys.people, contactLine),
    section('PROJECTS', keys.projects, contactLine),
    section('RECENT MEETINGS', keys.meetings, ({ date, title }) => `${dayOf(date)} ${title}`),
  ].join('\n')
  // An empty title shows as "(none)" too, which is the case in which the model may suggest one.
  // The text is cut at 12,000 characters.
  const text = `Title: ${note.title || '(none)'}\n${note.markdown.slice(0, 12_000)}`
  return { system, user: `${dataBlock('note', 'note', text)}\nSuggest for this note. JSON only.`, keys }
}

function keyed<Entry>(letter: string, entries: Entry[]): Map<string, Entry> {
  // Numbers by position from one, so the second person is P2. Keys hold only for this one prompt.
  return new Map(entries.map((entry, i) => [`${letter}${i + 1}`, entry]))
}

function section<Entry>(name: string, entries: Map<string, Entry>, line: (entry: Entry) => string): string {
  // Collapsing whitespace keeps each entry on its own line, even when a title or name contains a
  // line break.
  const lines = [...entries].map(([key, entry]) => `${key} ${line(entry)}`.replace(/\s+/g, ' ').trim())
  return `\n=== ${name} ===\n${lines.join('\n') || '(none)'}`
}

function contactLine({ name, aliases }: Contact): string {
  // Blank aliases are dropped, so a contact with nothing else gets no empty "(also: )".
  const others = aliases.filter(alias => alias.trim()).join(', ')
  return others ? `${name} (also: ${others})` : name
}
