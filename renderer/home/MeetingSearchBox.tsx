/*
 * A search field whose text belongs to the parent, with an offer to open a share link found in it.
 * Submitting the form opens the link; the component itself keeps just the progress of that
 * opening.
 */
import { useState } from 'react'
import { Button } from '../kit/Button.tsx'
import { classNames } from '../kit/class-names.ts'
import { Form } from '../kit/Form.tsx'
import layout from '../kit/layout.module.css'
import { SearchField } from '../kit/SearchField.tsx'
import { openSharedMeeting } from '../support/shared-meeting.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './MeetingSearchBox.module.css'
import { parseShareLink } from './share-link.ts'

interface MeetingSearchBoxProps {
  value: string
  onChange: (value: string) => void
}

/** Finds a meeting; a pasted share link opens the meeting that it leads to. */
export function MeetingSearchBox({ value, onChange }: MeetingSearchBoxProps) {
  const t = useTranslate()
  const [state, setState] = useState<'ready' | 'opening' | 'failed'>('ready')
  // Derived from the text at each render, so the offer comes and goes with the link and can't
  // disagree with the field.
  const link = parseShareLink(value)

  const open = async () => {
    // Submitting plain words does nothing here, and a second submit while a link is opening is
    // ignored.
    if (!link || state === 'opening') return
    setState('opening')
    const result = await openSharedMeeting(link.url)
    setState(result.success ? 'ready' : 'failed')
  }

  return (
    <Form className={styles.box} onSubmit={open}>
      <SearchField
        label={t('home.searchPlaceholder')}
        value={value}
        onChange={typed => {
          onChange(typed)
          // A failure belongs to the old text. An opening still under way isn't reset by typing.
          if (state === 'failed') setState('ready')
        }}
      />
      {link && (
        <div className={styles.found}>
          <span role="status" className={classNames(state === 'failed' && layout.danger)}>
            {state === 'failed' ? t('home.sharedFailed') : t('home.sharedDetected')}
          </span>
          <Button type="submit" size="sm" disabled={state === 'opening'}>
            {state === 'opening' ? t('home.openingShared') : t('home.openShared')}
          </Button>
        </div>
      )}
    </Form>
  )
}
