/*
 * Finds the mention being typed at the caret and offers people for it. `useMentionMenu` derives
 * token and candidates from text and caret at each render; the only thing it stores itself is
 * which token was dismissed. The composer spreads `fieldProps` on its input and passes keys to
 * `takeKey`, while `EntityMentionMenu` draws the same state. Keyboard and mouse both end in
 * `choose`.
 */
import { type ComponentProps, Fragment, type KeyboardEvent, useEffect, useState } from 'react'
import { UNSPACED } from '../../../common/scripts.ts'
import { useActiveOption } from '../../kit/behaviour/active-option.ts'
import { classNames } from '../../kit/class-names.ts'
import floating from '../../kit/floating.module.css'
import layout from '../../kit/layout.module.css'
import type { PaletteItem } from '../../palette/ranking.ts'
import { useTranslate } from '../../texts/language.tsx'
import styles from './Composer.module.css'
import {
  findMentionToken,
  insertMention,
  type MentionCandidate,
  type MentionInsertion,
  mentionCandidates,
} from './mentions.ts'

type MentionMenu = ReturnType<typeof useMentionMenu>

/** The menu's state for a text and its caret. A choice or Escape closes it until the token changes. */
export function useMentionMenu(
  { text, caret }: MentionInsertion,
  people: readonly PaletteItem[],
  onChoose: (candidate: MentionCandidate, insertion: MentionInsertion) => void,
) {
  const token = findMentionToken(text, caret)
  // Identifies the token as it stands now. With at 3, end 6, query "an" and a text of 6 characters
  // it is "3:6:an:6"; a character added anywhere changes the length and so the key, which lets a
  // dismissed menu open again.
  const tokenKey = token && [token.at, token.end, token.query, text.length].join(':')
  const [dismissedKey, setDismissedKey] = useState<string | null>(null)
  // Forgotten as soon as the token differs, so coming back to the same token later opens the menu
  // again.
  if (dismissedKey && dismissedKey !== tokenKey) setDismissedKey(null)
  const open = token !== null && tokenKey !== dismissedKey
  const candidates = open ? mentionCandidates(people, token.query) : []

  function choose(position: number) {
    const candidate = candidates[position]
    if (!token || !candidate) return
    // Closes the menu at once, also while a new person is still being saved and the text has not
    // changed yet.
    setDismissedKey(tokenKey)
    onChoose(candidate, insertMention(text, token, candidate.name))
  }
  const list = useActiveOption(candidates.length, choose)
  // A changed token brings other candidates, so the highlight must not stay on an old position.
  useEffect(list.reset, [tokenKey])
  // without spaces, a new name may be half a sentence: Enter sends it, and only a click creates somebody
  const isUnsure = candidates[list.active]?.kind === 'create' && UNSPACED.test(token?.query ?? '')

  /** Returns whether the menu took the key. */
  function takeKey(event: KeyboardEvent): boolean {
    if (open && event.key === 'Escape') {
      event.preventDefault()
      // Escape closes only the menu; what surrounds the composer doesn't get the key.
      event.stopPropagation()
      setDismissedKey(tokenKey)
    } else if (['ArrowDown', 'ArrowUp'].includes(event.key) || (event.key === 'Enter' && !isUnsure))
      list.onKeyDown(event)
    // `preventDefault` is the sign that a key was used. An Enter that the list leaves alone gives
    // false, and the composer sends the question.
    return event.defaultPrevented
  }

  // The undefined values override what the list would set, so the input keeps its own role and
  // spelling check. While the menu is closed, the field gets nothing from it.
  const fieldProps: ComponentProps<'input'> = open
    ? { ...list.fieldProps, role: undefined, spellCheck: undefined, 'aria-expanded': undefined }
    : {}
  return { open, candidates, list, choose, takeKey, fieldProps }
}

export function EntityMentionMenu({ menu: { open, candidates, list, choose } }: { menu: MentionMenu }) {
  const t = useTranslate()
  // An open menu without candidates is still drawn, to say that nobody matches. A heading stands
  // wherever the kind differs from the row before: existing, existing, create gives two, above the
  // first and the third row.
  if (!open) return null
  return (
    <div
      id={list.listId}
      role="listbox"
      aria-label={t('mention.searchLabel')}
      className={classNames(floating.list, styles.mentions)}
    >
      {candidates.length === 0 && (
        <p role="status" className={floating.label}>
          {t('mention.noMatches')}
        </p>
      )}
      {candidates.map(({ kind, name }, i) => (
        <Fragment key={i}>
          {kind !== candidates[i - 1]?.kind && (
            <p className={floating.label}>
              {t(kind === 'create' ? 'mention.createSection' : 'mention.existingSection')}
            </p>
          )}
          {/* biome-ignore lint/a11y/noStaticElementInteractions: its role is among the spread properties */}
          <div
            {...{ ...list.optionProps(i), onClick: undefined }}
            className={floating.item}
            onMouseDown={event => {
              // the focus stays in the composer
              event.preventDefault()
              // Chosen when the button goes down; the list's own `onClick` is taken out above, so
              // one press doesn't choose twice.
              choose(i)
            }}
          >
            <span className={layout.oneLine}>
              {kind === 'create' ? t('mention.createPerson', { name }) : name}
            </span>
          </div>
        </Fragment>
      ))}
    </div>
  )
}
