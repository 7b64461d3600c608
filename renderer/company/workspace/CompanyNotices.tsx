/*
 * Shows the member's notices from the company store and marks them read once they have stayed on
 * screen for a moment. Mounting starts the load; the store's unread count then drives both the
 * timer and the button that marks them all by hand. Title, lines and kind of a notice come from
 * notice-text.ts, and the kind also helps decide whether its card offers the way to emergency
 * access.
 */
import { useEffect } from 'react'
import type { MemberMe } from '../../../common/company/identity.ts'
import { Button } from '../../kit/Button.tsx'
import { Card } from '../../kit/Card.tsx'
import layout from '../../kit/layout.module.css'
import { formatDateTime } from '../../texts/short-date.ts'
import { askCompany } from '../company-api.ts'
import { useCompanyStore } from '../company-store.ts'
import { ErrorLine, Facts, Note, Progress, Section } from '../controls/Blocks.tsx'
import marks from '../controls/Marks.module.css'
import { useCompanyTexts } from '../controls/texts.ts'
import { noticeKind, noticeText } from './notice-text.ts'

const READ_AFTER_MS = 1500

export function CompanyNotices({ me }: { me: MemberMe }) {
  const { t, lang } = useCompanyTexts()
  const { notices, noticesError, loadNotices, markNoticesRead } = useCompanyStore()
  // Zero until the notices are loaded, which keeps both the timer and the button away.
  const unread = notices?.unread ?? 0
  useEffect(() => void loadNotices(), [loadNotices])
  // The cleanup cancels the timer when the component unmounts, so leaving within 1.5 seconds keeps
  // the notices unread. A changed unread count starts the wait anew.
  useEffect(() => {
    if (unread === 0) return
    const timer = setTimeout(markNoticesRead, READ_AFTER_MS)
    return () => clearTimeout(timer)
  }, [unread, markNoticesRead])

  const markAll = unread > 0 && (
    <Button variant="secondary" size="sm" onClick={markNoticesRead}>
      {t('company.notices.markAll')}
    </Button>
  )
  return (
    <Section title={t('company.notices.title')} aside={markAll}>
      <Note>{t('company.notices.sub')}</Note>
      {!notices &&
        (noticesError ? (
          <ErrorLine code={noticesError} />
        ) : (
          <Progress>{t('company.notices.loading')}</Progress>
        ))}
      {notices?.notifications.length === 0 && <Note>{t('company.notices.empty')}</Note>}
      {notices?.notifications.map(notice => {
        const { title, lines } = noticeText(notice, t, lang, me.policy.restricted_categories)
        // Needs the right as well as a matching kind: a holder or admin gets the button on
        // approval_needed and approved, but not on granted, opened or denied.
        const leadsToEmergency =
          (me.emergencyHolder || me.can.admin) && ['approval_needed', 'approved'].includes(noticeKind(notice))
        return (
          <Card key={notice.id} active={!notice.read_at} className={layout.fields}>
            {!notice.read_at && <span className={marks.unread} />}
            <div className={`${layout.lines} ${layout.grow}`}>
              <p className={layout.strong}>{title}</p>
              {lines.map(line => (
                <Note key={line}>{line}</Note>
              ))}
              <Facts>{formatDateTime(notice.created_at, lang)}</Facts>
            </div>
            {leadsToEmergency && (
              <Button
                variant="secondary"
                size="sm"
                onClick={() => void askCompany(company => company.openEmergency())}
              >
                {t('company.notices.openEmergency')}
              </Button>
            )}
          </Card>
        )
      })}
    </Section>
  )
}
