import { useEffect, useState } from 'react'
import type { TrashListItem } from '../../bridge/trash.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf, resultOrNull } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { Message } from '../kit/Message.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { formatRelativeDay } from '../texts/relative-day.ts'
import { Section, SettingsBlock, SettingsRow } from './Section.tsx'

/** What was deleted on other devices stays here for a while and can be brought back. */
export function MeetingTrashSection() {
  const t = useTranslate()
  const { lang } = useLanguage()
  const [items, setItems] = useState<TrashListItem[] | null>(null)
  const [restoring, setRestoring] = useState<string | null>(null)
  const [outcome, setOutcome] = useState<'restored' | 'failed' | null>(null)

  const load = async () => {
    const result = await resultOrNull(bridge()?.trash.list())
    if (result) setItems((result.success && result.data) || [])
  }
  useEffect(() => {
    void load()
    return bridge()?.sync.onRemovedElsewhere(() => void load())
  }, [])
  if (!items) return null

  const deletedOn = (date: string) => {
    const day = formatRelativeDay(date, lang, t)
    // stands in the middle of an English sentence
    const inSentence = lang === 'en' && /^(Today|Yesterday|\d)/.test(day)
    return t('meetingTrash.deletedOn', { date: inSentence ? day[0]?.toLowerCase() + day.slice(1) : day })
  }
  const restore = async (id: string) => {
    setRestoring(id)
    setOutcome(null)
    const result = await resultOf(bridge()?.trash.restore(id))
    setOutcome(result.success ? 'restored' : 'failed')
    if (result.success) await reloadMeetings()
    setRestoring(null)
    await load()
  }
  return (
    <Section title={t('meetingTrash.title')}>
      <SettingsBlock description={t('meetingTrash.desc')}>
        {items.length === 0 && <p>{t('meetingTrash.empty')}</p>}
        {outcome && (
          <Message kind={outcome === 'failed' ? 'error' : 'info'}>{t(`meetingTrash.${outcome}`)}</Message>
        )}
      </SettingsBlock>
      {items.map(({ id, title, trashed_at, days_left }) => (
        <SettingsRow
          key={id}
          title={title}
          description={`${deletedOn(trashed_at)} · ${
            days_left > 0 ? t('meetingTrash.daysLeft', { n: days_left }) : t('meetingTrash.lastDay')
          }`}
        >
          <Button type="button" variant="secondary" disabled={restoring !== null} onClick={() => restore(id)}>
            {restoring === id && <Spinner />}
            {t(restoring === id ? 'meetingTrash.restoring' : 'meetingTrash.restore')}
          </Button>
        </SettingsRow>
      ))}
    </Section>
  )
}
