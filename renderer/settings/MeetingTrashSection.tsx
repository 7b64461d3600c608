/*
 * Lists the meetings in the trash, with the day each was deleted and the days it has left, and
 * restores one on request. The list is fetched again when sync reports a removal elsewhere or an
 * update. After a restore, both this list and the library are brought up to date, and a message
 * tells how it went.
 */
import { useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { useBridgeQuery } from '../bridge/query.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { Message } from '../kit/Message.tsx'
import { Section, SettingsBlock, SettingsRow } from '../kit/Section.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { failureReason } from '../texts/refusal.ts'
import { formatRelativeDay } from '../texts/relative-day.ts'

/** What was deleted on other devices stays here for a while and can be brought back. */
export function MeetingTrashSection() {
  const t = useTranslate()
  const { lang } = useLanguage()
  const {
    data: items = [],
    isPending,
    error,
    refetch,
  } = useBridgeQuery(['trash', 'list'], ({ trash }) => trash.list(), {
    // Both subscriptions call the same refetch, and their results are handed back together as a
    // list.
    refetchOn: ({ sync }, refetch) => [sync.onRemovedElsewhere(refetch), sync.onUpdated(refetch)],
  })
  // Holds the id of the meeting being restored. Its row shows the spinner, while the buttons of
  // all rows are disabled, so restores run one at a time.
  const [restoring, setRestoring] = useState<string | null>(null)
  const [outcome, setOutcome] = useState<{ kind: 'info' | 'error'; text: string } | null>(null)

  // The section stays hidden until the first answer. This return must come after the hooks above,
  // which have to run on every render.
  if (isPending) return null

  const deletedOn = (date: string) => {
    // In English "Yesterday" becomes "yesterday", while a text that starts with another word, such
    // as a month, keeps its capital. Other languages are left as they are.
    const day = formatRelativeDay(date, lang, t)
    // stands in the middle of an English sentence
    const inSentence = lang === 'en' && /^(Today|Yesterday|\d)/.test(day)
    return t('meetingTrash.deletedOn', { date: inSentence ? day[0]?.toLowerCase() + day.slice(1) : day })
  }
  const restore = async (id: string) => {
    setRestoring(id)
    setOutcome(null)
    const result = await resultOf(bridge()?.trash.restore(id))
    setOutcome(
      result.success
        ? { kind: 'info', text: t('meetingTrash.restored') }
        : { kind: 'error', text: failureReason(result) || t('meetingTrash.failed') },
    )
    // The library list needs reloading only if a meeting came back to it.
    if (result.success) await reloadMeetings()
    setRestoring(null)
    // Runs after a failure too, as the entry may have changed or gone in the meantime.
    await refetch()
  }
  return (
    <Section title={t('meetingTrash.title')}>
      <SettingsBlock description={t('meetingTrash.desc')}>
        {error ? (
          <Message kind="error">{t('failures.load')}</Message>
        ) : (
          items.length === 0 && <p>{t('meetingTrash.empty')}</p>
        )}
        {outcome && <Message kind={outcome.kind}>{outcome.text}</Message>}
      </SettingsBlock>
      {items.map(({ id, title, trashed_at, days_left }) => (
        <SettingsRow
          key={id}
          title={title}
          description={`${deletedOn(trashed_at)} · ${
            days_left > 0 ? t('meetingTrash.daysLeft', { n: days_left }) : t('meetingTrash.lastDay')
          }`}
        >
          <Button variant="secondary" disabled={restoring !== null} onClick={() => restore(id)}>
            {restoring === id && <Spinner />}
            {t(restoring === id ? 'meetingTrash.restoring' : 'meetingTrash.restore')}
          </Button>
        </SettingsRow>
      ))}
    </Section>
  )
}
