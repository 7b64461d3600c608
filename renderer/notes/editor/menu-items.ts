/*
 * Builds the suggestions for people, links and blocks, each as a function from the typed query to
 * a list of items. An item carries its own `insert`, which adds its step to an editor command
 * chain. People, meetings and notes become a `noteToken`, while blocks set or toggle the kind of
 * block at the cursor.
 */
import type { ChainedCommands } from '@tiptap/core'
import { searchKey, searchText } from '../../../common/identity/name-key.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import type { NoteSummary } from '../../../common/memory/notes.ts'
import type { EntityOverview } from '../../../common/memory/views.ts'
import { UNSPACED } from '../../../common/scripts.ts'
import type { UiLanguage } from '../../../common/text-lookup.ts'
import type { Translate } from '../../texts/language.tsx'
import { formatShortDate } from '../../texts/short-date.ts'
import type { NoteTokenAttributes } from './note-token.ts'

export interface SuggestionItem {
  /**
   * Must be unique within one list, because the menu uses it as the React key.
   */
  key: string
  label: string
  hint?: string | null
  /**
   * Items of one group must stand next to each other: the menu writes a heading wherever the group
   * differs from that of the item before.
   */
  group: 'people' | 'meetings' | 'notes' | 'blocks'
  /**
   * Returns the extended chain and doesn't run it, which is left to the caller.
   */
  insert(chain: ChainedCommands): ChainedCommands
}

export type SuggestionSources = Record<'people' | 'links' | 'blocks', (query: string) => SuggestionItem[]>

/**
 * Each key is also the end of a translation key and a word that the query can match, so renaming
 * one changes more than this table.
 */
const BLOCKS = {
  heading: chain => chain.setHeading({ level: 1 }),
  subheading: chain => chain.setHeading({ level: 2 }),
  bullets: chain => chain.toggleBulletList(),
  numbered: chain => chain.toggleOrderedList(),
  checklist: chain => chain.toggleTaskList(),
  quote: chain => chain.toggleBlockquote(),
  divider: chain => chain.setHorizontalRule(),
  code: chain => chain.toggleCodeBlock(),
} satisfies Record<string, SuggestionItem['insert']>

export interface LinkTargets {
  entities: readonly EntityOverview[]
  meetings: readonly MeetingIndexEntry[]
  notes: readonly NoteSummary[]
}

export function suggestionSources(
  { entities, meetings, notes }: LinkTargets,
  openNoteId: string | undefined,
  t: Translate,
  lang: UiLanguage,
): SuggestionSources {
  return {
    people: query =>
      entities
        .filter(({ archived, name, aliases }) => !archived && matchesQuery(query, name, ...aliases))
        .slice(0, 8)
        .map(({ id, name, subtitle }) => tokenItem('people', { kind: 'mention', id, label: name }, subtitle)),
    // Meetings and notes have a limit of six each, applied after the filter, so many meetings
    // can't push out the notes. An untitled note is matched by its empty title, not by the label
    // shown for it.
    links: query => [
      ...meetings
        .filter(({ title }) => matchesQuery(query, title))
        .slice(0, 6)
        .map(({ id, title, date }) =>
          tokenItem('meetings', { kind: 'meeting', id, label: title }, formatShortDate(date, lang)),
        ),
      ...notes
        .filter(({ id, displayTitle }) => id !== openNoteId && matchesQuery(query, displayTitle))
        .slice(0, 6)
        .map(({ id, displayTitle }) =>
          tokenItem('notes', { kind: 'note', id, label: displayTitle || t('notesFeature.untitled') }),
        ),
    ],
    // The key is matched beside the translated label, so "quote" finds the block in any language.
    blocks: query =>
      (Object.keys(BLOCKS) as Array<keyof typeof BLOCKS>)
        .map(
          (key): SuggestionItem => ({
            key,
            label: t(`notesFeature.menu.${key}`),
            group: 'blocks',
            insert: BLOCKS[key],
          }),
        )
        .filter(({ key, label }) => matchesQuery(query, key, label)),
  }
}

function tokenItem(
  group: SuggestionItem['group'],
  attrs: NoteTokenAttributes & { label: string },
  hint?: string | null,
): SuggestionItem {
  const token = { type: 'noteToken', attrs }
  const insert: SuggestionItem['insert'] = chain =>
    chain.command(({ tr, commands }) => {
      const { parent, parentOffset } = tr.selection.$from
      // Other tokens count as a space here, so their labels don't take part in the choice.
      const wordsInFront = parent.textBetween(0, parentOffset, null, ' ').split(/\s/)
      // The nearest word in front that has a letter decides: after "Call 42 " that is "Call".
      // Without one, the text of the whole paragraph decides, then that of the document, and in an
      // empty note the token's own label.
      const written =
        wordsInFront.findLast(word => /\p{L}/u.test(word)) ??
        [parent, tr.doc].map(node => node.textContent.trim()).find(Boolean)
      const isSpaced = !UNSPACED.test(written ?? attrs.label)
      return commands.insertContent(isSpaced ? [token, { type: 'text', text: ' ' }] : token)
    })
  return { key: attrs.id, label: attrs.label, hint, group, insert }
}

function matchesQuery(query: string, ...candidates: string[]): boolean {
  const wanted = searchKey(query)
  return candidates.some(candidate => searchText(candidate).includes(wanted))
}
