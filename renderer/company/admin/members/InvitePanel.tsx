/*
 * Lets an admin invite people by email, handle the invites still pending, and copy or reset the
 * company's setup link. The panel owns the requests and their outcome, while the form below it
 * owns only what is being typed and gets the invite function and the link renderer passed in.
 * Resending runs at once, but revoking an invite and resetting the link first go through a
 * confirmation held in state. All changes share one busy flag and one error, and success is told
 * in a separate note.
 */
import { type ReactNode, useState } from 'react'
import { emailsMatch } from '../../../../common/auth.ts'
import type { CompanyInvite, InviteResult } from '../../../../common/company/administration.ts'
import { type CompanyResult, failed } from '../../../../common/company/errors.ts'
import { type CompanyRole, grantableRoles } from '../../../../common/company/roles.ts'
import { Button } from '../../../kit/Button.tsx'
import { Tag } from '../../../kit/Chip.tsx'
import { ConfirmDialog } from '../../../kit/ConfirmDialog.tsx'
import { Form } from '../../../kit/Form.tsx'
import { inputClass } from '../../../kit/fields.ts'
import layout from '../../../kit/layout.module.css'
import { Message } from '../../../kit/Message.tsx'
import { formatShortDate } from '../../../texts/short-date.ts'
import { useCompanyMember } from '../../company-store.ts'
import { ErrorLine, Facts, ListRow, LoadState, Note } from '../../controls/Blocks.tsx'
import { optionsOf, Select } from '../../controls/Fields.tsx'
import { RoleGuideLine } from '../../controls/RoleGuide.tsx'
import { useCompanyAction, useCompanyQuery, useMembers } from '../../controls/requests.ts'
import { useCompanyTexts } from '../../controls/texts.ts'
import { AdminTable } from '../AdminTable.tsx'
import styles from '../admin.module.css'

/** Personal invites, and the link by which anybody can join. */
export function InvitePanel() {
  const { t, lang, org } = useCompanyTexts()
  // Pending invites have their own query, separate from the result of the last invite kept in
  // invited.
  const invites = useCompanyQuery(['invites'], company => company.invites())
  // Used only to spot addresses that already belong to a member. Until the members are loaded that
  // check finds nothing and the invite is sent as usual.
  const { data: members } = useMembers()
  const setupLink = useCompanyQuery(['setupLink'], company => company.setupLink())
  const { busy, error, setError, run } = useCompanyAction()
  const [note, setNote] = useState('')
  // Feeds the message and the link under the form. It outlives the request, so it has to be
  // cleared when that same invite is revoked.
  const [invited, setInvited] = useState<InviteResult>()
  // One value for both confirmations, so they cannot be open together: an invite means revoking
  // it, 'reset' means the setup link.
  const [confirming, setConfirming] = useState<CompanyInvite | 'reset' | null>(null)
  // Holds the copied address instead of a flag, because the invite link and the setup link can
  // both be on screen and only the one that was copied may say so.
  const [copied, setCopied] = useState<string | null>(null)

  // Returns the result as well as storing it, since the form needs to know whether to empty its
  // field.
  const invite = async (email: string, role: CompanyRole) => {
    setNote('')
    if (members?.some(member => emailsMatch(member.email, email))) {
      // No request runs on this path, so an error from an earlier attempt has to be cleared by
      // hand or it would stand beside the note.
      setError(undefined)
      setNote(t('company.manage.members.alreadyMember', { email: email.trim(), org }))
      // The code is not displayed, as it does not pass through run. It only tells the form that
      // nothing was sent, so the typed address stays for correction.
      return failed('invalid_email')
    }
    return run(company => company.invite(email, role), setInvited)
  }
  const resend = async ({ id, email }: CompanyInvite) => {
    // Cleared before the request, so an earlier success message does not stand there while this
    // one runs or after it fails.
    setNote('')
    if ((await run(company => company.resendInvite(id))).ok)
      setNote(t('company.manage.members.resent', { email }))
  }
  const revoke = async ({ id, email }: CompanyInvite) => {
    const result = await run(company => company.revokeInvite(id))
    // An invite that is not found counts as revoked, because the aim, that it no longer exists, is
    // met.
    const isGone = result.ok || result.error === 'not_found'
    // The updater looks at the latest result after the wait. Revoking the invite for one address
    // leaves the message about another in place.
    if (isGone) setInvited(latest => (latest?.email === email ? undefined : latest))
    // Closes on failure too: this dialog has no error line, and the error is shown in the panel
    // behind it.
    setConfirming(null)
  }
  const resetLink = async () => {
    setNote('')
    // Being ok is not enough here. The reset counts as done only if the data is truthy as well; an
    // ok answer with false or empty data is reported as a network error.
    const result = await run(company => company.resetInvite())
    setConfirming(null)
    if (result.ok && result.data) setNote(t('company.meetingAccess.resetDone'))
    else if (result.ok) setError('network')
  }
  // Draws an address with its copy button. If the clipboard refuses, copied is reset, so the
  // button does not claim a success.
  const copyable = (url: string) => (
    <div className={layout.wrap}>
      <span className={styles.url}>{url}</span>
      <Button
        variant="secondary"
        size="sm"
        onClick={() =>
          navigator.clipboard.writeText(url).then(
            () => setCopied(url),
            () => setCopied(null),
          )
        }
      >
        {t(`company.manage.members.${copied === url ? 'copied' : 'copy'}`)}
      </Button>
    </div>
  )
  const close = () => setConfirming(null)

  return (
    <div className={layout.stack}>
      <InviteForm busy={busy} invite={invite} result={invited} copyable={copyable} />
      <ErrorLine code={error} />
      {note && <Message>{note}</Message>}
      <div className={layout.lines}>
        <h3 className={layout.strong}>{t('company.manage.members.pendingTitle')}</h3>
        <LoadState query={invites} />
        <AdminTable
          label={t('company.manage.members.pendingTitle')}
          rows={invites.data}
          rowKey={({ id }) => id}
          empty={t('company.manage.members.pendingNone')}
        >
          {pending => (
            <ListRow
              title={
                <>
                  {pending.email}
                  <Tag>{t(`company.roles.${pending.role}`)}</Tag>
                  {pending.status === 'expired' && (
                    <Tag tone="warn">{t('company.manage.members.expired')}</Tag>
                  )}
                </>
              }
              aside={
                <>
                  <Button variant="ghost" size="sm" onClick={() => resend(pending)}>
                    {t('company.manage.members.resend')}
                  </Button>
                  <Button variant="dangerSoft" size="sm" onClick={() => setConfirming(pending)}>
                    {t('company.manage.members.revoke')}
                  </Button>
                </>
              }
            >
              <Facts>
                {t('company.manage.members.pendingLine', {
                  date: formatShortDate(pending.createdAt, lang),
                  expires: formatShortDate(pending.expiresAt, lang),
                })}
              </Facts>
            </ListRow>
          )}
        </AdminTable>
      </div>
      {setupLink.data?.setupUrl && (
        <div className={layout.lines}>
          <h3 className={layout.strong}>{t('company.manage.members.setupTitle')}</h3>
          <Note>{t('company.manage.members.setupBody', { org })}</Note>
          {copyable(setupLink.data.setupUrl)}
          <div className={layout.buttons}>
            <Button variant="dangerSoft" size="sm" disabled={busy} onClick={() => setConfirming('reset')}>
              {t('company.meetingAccess.resetLink')}
            </Button>
          </div>
        </div>
      )}
      {confirming === 'reset' && (
        <ConfirmDialog
          title={t('company.meetingAccess.resetTitle')}
          body={t('company.meetingAccess.resetBody', { org })}
          confirmLabel={t('company.meetingAccess.resetYes')}
          busy={busy}
          onConfirm={resetLink}
          onClose={close}
        />
      )}
      {confirming && confirming !== 'reset' && (
        <ConfirmDialog
          title={t('company.manage.members.revokeTitle', { email: confirming.email })}
          body={t('company.manage.members.revokeBody')}
          confirmLabel={t('company.manage.members.revoke')}
          busy={busy}
          onConfirm={() => revoke(confirming)}
          onClose={close}
        />
      )}
    </div>
  )
}

interface InviteFormProps {
  busy: boolean
  /**
   * Expected to report failure through ok in the result, which is what submit tests.
   */
  invite: (email: string, role: CompanyRole) => Promise<CompanyResult<InviteResult>>
  /** Of the last invite, unless it was revoked. */
  result: InviteResult | undefined
  /**
   * Comes from the panel so that both links share its copied state.
   */
  copyable: (url: string) => ReactNode
}

function InviteForm({ busy, invite, result, copyable }: InviteFormProps) {
  const { t, org } = useCompanyTexts()
  // The choice of roles depends on the viewer's own role, which is read from the store here and
  // not passed in.
  const roles = grantableRoles(useCompanyMember()?.role)
  const [email, setEmail] = useState('')
  // Keeps its value after an invite is sent, so several people can be invited with the same role
  // in a row.
  const [role, setRole] = useState<CompanyRole>('member')
  // Separate from busy, which is shared with the other actions of the panel: those disable the
  // button, but only an invite from this form changes its text.
  const [sending, setSending] = useState(false)
  // An existing invite is tested first, so it wins even if the email status is 'sent'. Any other
  // status than 'sent' gives inviteNotSent, which also offers the link for copying. With no result
  // the value is inviteNotSent too, hence the check on result before each use below.
  const outcome = result?.existing
    ? 'inviteExisting'
    : result?.emailStatus === 'sent'
      ? 'inviteSent'
      : 'inviteNotSent'

  const submit = async () => {
    setSending(true)
    const answer = await invite(email, role)
    setSending(false)
    // On failure the address stays in the field for another try.
    if (!answer.ok) return
    setEmail('')
  }
  return (
    <div className={layout.stack} style={{ gap: 8 }}>
      <Note>{t('company.manage.members.inviteBody', { org })}</Note>
      <Form className={layout.wrap} noValidate onSubmit={submit}>
        <input
          type="email"
          className={`${inputClass} ${layout.grow}`}
          placeholder={t('company.manage.members.invitePlaceholder')}
          aria-label={t('company.person.email')}
          value={email}
          onChange={event => setEmail(event.target.value)}
        />
        <Select
          label={t('company.manage.members.role')}
          options={optionsOf(roles, each => t(`company.roles.${each}`))}
          value={role}
          onChange={setRole}
        />
        <Button disabled={busy || !email.trim()}>
          {t(`company.manage.members.${sending ? 'inviting' : 'invite'}`)}
        </Button>
      </Form>
      <RoleGuideLine role={role} />
      {result && <Message>{t(`company.manage.members.${outcome}`, { email: result.email })}</Message>}
      {result && outcome === 'inviteNotSent' && copyable(result.inviteUrl)}
    </div>
  )
}
