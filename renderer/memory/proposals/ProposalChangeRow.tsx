/*
 * Shows one change of a proposal with its reason and quotes and, while it is pending, the controls
 * to decide it. The row keeps the picked person, the draft wording and whether the editor is open;
 * the tick and the busy state belong to the parent. Accept, edit and reject all leave through
 * `onDecide`, and the parent turns them into a request. A change that asks who is meant has no
 * checkbox and offers person chips when it comes with candidates.
 */
import { Check, Pencil, TriangleAlert, X } from 'lucide-react'
import { useState } from 'react'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { ProposalChange } from '../../../common/memory/proposals.ts'
import { useFocusBack } from '../../kit/behaviour/focus-back.ts'
import { Chip, Tag } from '../../kit/Chip.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { useCandidateDetails } from '../../speakers/IdentityChooser.tsx'
import { shownName } from '../../speakers/shown-name.ts'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { shownRecord } from '../../texts/short-date.ts'
import { useShortDate } from '../display/Links.tsx'
import { WordingEditor } from '../lists/WordingEditor.tsx'
import { type ChangeChoice, isIdentityChange, isPending, proposalEditText } from './decisions.ts'
import styles from './ProposalCard.module.css'

interface ProposalChangeRowProps {
  change: ProposalChange
  /**
   * Already includes the default for a change the user hasn't touched, so the row shows it as
   * given.
   */
  selected: boolean
  busy: boolean
  onSelect: (selected: boolean) => void
  onDecide: (choice: ChangeChoice) => void
}

export function ProposalChangeRow({ change, selected, busy, onSelect, onDecide }: ProposalChangeRowProps) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const shortDate = useShortDate()
  const [editing, setEditing] = useState(false)
  // Null hides the pencil, for a change that has neither an item nor a relation to create.
  const proposed = proposalEditText(change, t)
  const [draft, setDraft] = useState<string | null>(null)
  // `draft` is null until the user types, so the editor follows the proposed wording until then;
  // an emptied draft stays empty, as `??` skips just null and undefined. Saving text equal to the
  // proposed wording sends an empty edit, which `decisionFor` reads as keeping the item's
  // statement or the relation's label. That way a relation word derived through `t` isn't stored
  // as the user's own.
  const text = draft ?? proposed ?? ''
  const focusBack = useFocusBack()
  const detailsOf = useCandidateDetails()
  // Undefined means no pick yet and null means somebody new. The two must stay apart, because null
  // overrides the first candidate and undefined doesn't.
  const [picked, setPicked] = useState<string | null>()
  const { candidateIds = [] } = change
  // A picked id can vanish from the candidates after a reload; then it no longer counts.
  const isOffered = picked === null || candidateIds.includes(picked ?? '')
  // With candidates a and b, no pick gives a, picking b gives b, a pick of c that isn't offered
  // gives a, and null stays null. With no candidates the result is null, somebody new.
  const chosen = (isOffered ? picked : candidateIds[0]) ?? null
  const pending = isPending(change)
  // Accept sends `chosen` for any change, and `decisionFor` keeps it only where this is true.
  const asksWho = isIdentityChange(change)
  const summary = shownRecord(change.summary, lang)
  // after the first, a renaming has what else was said of the project
  const quotes = change.evidence.slice(0, change.entity?.formerName ? 1 : 2)
  // Passing null makes the chip for somebody new, which shows as pressed when `chosen` is null.
  const choice = (id: string | null, name: string) => (
    <Chip
      key={id}
      aria-pressed={id === chosen}
      tone={id === chosen ? 'accent' : undefined}
      onClick={() => setPicked(id)}
    >
      {name}
    </Chip>
  )

  return (
    <li className={`${layout.box} ${styles.change}`} data-decided={!pending}>
      {pending && !asksWho && (
        <input
          type="checkbox"
          aria-label={summary}
          checked={selected}
          onChange={event => onSelect(event.target.checked)}
        />
      )}
      <div className={styles.about}>
        <div className={layout.wrap}>
          <span className={layout.strong}>{summary}</span>
          {pending && change.consequential && (
            <Tag tone="warn" icon={TriangleAlert}>
              {t('memory.proposals.consequential')}
            </Tag>
          )}
          {pending && change.ambiguous && <Tag>{t('memory.proposals.ambiguous')}</Tag>}
          {change.decision !== 'pending' && (
            <Tag tone={change.decision === 'rejected' ? undefined : 'accent'}>
              {t(`memory.proposals.${change.decision}`)}
            </Tag>
          )}
        </div>
        {change.reason && (
          <p className={styles.reason}>
            <b>{t('memory.proposals.why')}</b>: {shownRecord(change.reason, lang)}
          </p>
        )}
        {quotes.map(({ speakerLabel, speakerEntityId, quote, meetingId, meetingDate }, i) => (
          <p key={i} className={styles.quote}>
            {speakerLabel && `${shownName(speakerEntityId === SELF_ID ? 'Me' : speakerLabel)}: `}
            {lang === 'ja' ? `「${quote}」` : `“${quote}”`}
            {meetingId && (
              <span className={layout.meta}>
                {t('memory.common.fromMeeting', { date: shortDate(meetingDate) })}
              </span>
            )}
          </p>
        ))}
        {pending && asksWho && change.candidateIds && (
          <fieldset className={layout.chips} aria-label={t('memory.proposals.pickWho')}>
            {change.candidates?.map(candidate =>
              choice(
                candidate.entityId,
                [candidate.name, detailsOf(candidate)[0]].filter(Boolean).join(' · '),
              ),
            )}
            {choice(null, t('memory.proposals.someoneNew'))}
          </fieldset>
        )}
        {pending && editing && (
          <div ref={focusBack.field}>
            <WordingEditor
              value={text}
              busy={busy}
              onChange={setDraft}
              onSave={() => onDecide({ action: 'edit', edited: text === proposed ? '' : text })}
              onCancel={() => setEditing(false)}
            />
          </div>
        )}
      </div>
      {pending && !editing && (
        <div className={styles.decide}>
          <IconButton
            icon={Check}
            variant="accentSoft"
            label={t('memory.common.accept')}
            disabled={busy}
            onClick={() => onDecide({ action: 'accept', chosenEntityId: chosen })}
          />
          {proposed !== null && (
            <IconButton
              ref={focusBack.text}
              icon={Pencil}
              label={t('memory.common.edit')}
              disabled={busy}
              onClick={() => setEditing(true)}
            />
          )}
          <IconButton
            icon={X}
            variant="dangerSoft"
            label={t('memory.common.reject')}
            disabled={busy}
            onClick={() => onDecide({ action: 'reject' })}
          />
        </div>
      )}
    </li>
  )
}
