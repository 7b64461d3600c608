/*
 * Lets the user settle which person a name means, when several candidates came back for it. The
 * candidates are sorted by score and shown as radio buttons, each with the details that tell it
 * apart. The component holds just the chosen id; submitting hands the whole candidate to onChoose,
 * and the parent does the linking and closes the question. Creating someone new and cancelling are
 * offered when the parent passes a handler for them.
 */
import { useEffect, useId, useRef, useState } from 'react'
import type { SpeakerResolution } from '../../common/memory/live.ts'
import type { PersonCandidate } from '../../common/memory/search.ts'
import { Button } from '../kit/Button.tsx'
import { Form } from '../kit/Form.tsx'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { formatShortDate } from '../texts/short-date.ts'
import styles from './IdentityChooser.module.css'

/** What tells this person from others of the same name. */
export function useCandidateDetails(): (candidate: PersonCandidate) => string[] {
  const t = useTranslate()
  const { lang } = useLanguage()
  // Details without a value turn into false, null or an empty string, and the filter removes them.
  // Three shared meetings, no common attendees and a voiceScore of 0.876 leave the shared count
  // and 88 percent. voiceScore is compared with null, so a score of 0 still shows as 0 percent.
  return ({ disambiguator, lastMetAt, sharedMeetings, coAttendeeOverlap, voiceScore }) =>
    [
      disambiguator,
      lastMetAt && t('memory.identity.lastMet', { date: formatShortDate(lastMetAt, lang) }),
      sharedMeetings > 0 && t('memory.identity.shared', { n: sharedMeetings }),
      coAttendeeOverlap > 0 && t('memory.identity.coAttendees', { n: coAttendeeOverlap }),
      voiceScore !== null && t('memory.identity.voice', { pct: Math.round(voiceScore * 100) }),
    ].filter(detail => typeof detail === 'string' && detail !== '') as string[]
}

interface IdentityChooserProps {
  name: string
  resolution: SpeakerResolution
  onChoose: (candidate: PersonCandidate) => void
  onCreate?: () => void
  onCancel?: () => void
}

/** Asks which of several people of one name is meant; the likeliest is chosen already. */
export function IdentityChooser({ name, resolution, onChoose, onCreate, onCancel }: IdentityChooserProps) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const detailsOf = useCandidateDetails()
  // Serves as the radio buttons' common name and as prefix of the question's id, so two choosers
  // on one page don't mix.
  const group = useId()
  // toSorted makes a copy, which leaves the caller's resolution in its own order; equal scores
  // keep theirs.
  const candidates = resolution.candidates.toSorted((a, b) => b.score - a.score)
  // Read at the first render alone: a later resolution doesn't move the choice. Without candidates
  // it is undefined, and the submit button stays disabled.
  const [chosenId, setChosenId] = useState(candidates[0]?.entityId)
  // Looked up anew at each render, so an id that is no longer among the candidates counts as no
  // choice.
  const chosen = candidates.find(({ entityId }) => entityId === chosenId)
  const { deletedNameAt } = resolution
  const form = useRef<HTMLFormElement>(null)
  // the question stands where a field had the keyboard, unless its user types the next name already
  useEffect(() => {
    // Focus goes to the checked radio button, where the arrow keys change the choice; without
    // candidates nothing is checked and the focus stays put.
    if (!document.activeElement?.matches(':read-write'))
      form.current?.querySelector<HTMLElement>(':checked')?.focus()
  }, [])
  return (
    <Form ref={form} className={styles.chooser} onSubmit={() => chosen && onChoose(chosen)}>
      <p id={`${group}-question`} className={styles.question}>
        {t('memory.identity.which', { name })}
      </p>
      {deletedNameAt && (
        <p className={styles.warning}>
          {t('memory.identity.deletedBefore', { date: formatShortDate(deletedNameAt, lang) })}
        </p>
      )}
      <div role="radiogroup" aria-labelledby={`${group}-question`} className={styles.candidates}>
        {candidates.map(candidate => (
          <label key={candidate.entityId} className={styles.candidate}>
            <input
              type="radio"
              name={group}
              checked={candidate === chosen}
              onChange={() => setChosenId(candidate.entityId)}
            />
            <span>
              {candidate.name}
              <span className={styles.details}>
                {detailsOf(candidate).map((detail, i, { length }) => (
                  <span key={detail}>{i < length - 1 ? `${detail} · ` : detail}</span>
                ))}
              </span>
            </span>
          </label>
        ))}
      </div>
      <div className={styles.buttons}>
        <Button type="submit" size="sm" disabled={!chosen}>
          {t('memory.identity.link')}
        </Button>
        {onCancel && (
          <Button type="button" variant="ghost" size="sm" onClick={onCancel}>
            {t('memory.common.cancel')}
          </Button>
        )}
      </div>
      {onCreate && (
        <Button type="button" variant="accentSoft" size="sm" className={styles.create} onClick={onCreate}>
          {t('memory.identity.someoneNew', { name })}
        </Button>
      )}
    </Form>
  )
}
