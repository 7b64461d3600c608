/*
 * Edits one member's role and teams, or removes them from the company. Choices are kept locally,
 * starting from the member as it was when the dialog opened, and nothing is sent before saving.
 * Saving first loads the members again and combines three states, at opening, as chosen and as
 * they are now, because the update carries a whole list of teams and would otherwise undo what
 * another admin changed meanwhile. Removal asks for confirmation within the same dialog.
 */
import { useState } from 'react'
import type { CompanyMember } from '../../../../common/company/administration.ts'
import type { CompanyTeam } from '../../../../common/company/directory.ts'
import { failed } from '../../../../common/company/errors.ts'
import { withOwnIds } from '../../../../common/company/ids.ts'
import { type CompanyRole, memberDisplayName } from '../../../../common/company/roles.ts'
import { Button } from '../../../kit/Button.tsx'
import { ConfirmButtons } from '../../../kit/ConfirmDialog.tsx'
import layout from '../../../kit/layout.module.css'
import { ModalDialog } from '../../../kit/ModalDialog.tsx'
import { ErrorLine, Facts, Note } from '../../controls/Blocks.tsx'
import { Check, optionsOf, Select, toggled } from '../../controls/Fields.tsx'
import { RoleGuideLine } from '../../controls/RoleGuide.tsx'
import { useCompanyAction } from '../../controls/requests.ts'
import { useCompanyTexts } from '../../controls/texts.ts'

interface MemberEditDialogProps {
  member: CompanyMember
  teams: CompanyTeam[]
  /** The roles that the viewer may give. */
  roles: CompanyRole[]
  onClose: () => void
}

const teamsOf = ({ teams }: CompanyMember) => teams.map(({ id }) => id)
/**
 * Leads are a subset of the member's teams, kept as a second list of ids.
 */
const ledBy = ({ teams }: CompanyMember) => teams.filter(({ is_lead }) => is_lead).map(({ id }) => id)

export function MemberEditDialog({ member, teams, roles, onClose }: MemberEditDialogProps) {
  const { t, org } = useCompanyTexts()
  const name = memberDisplayName(member)
  // These states are read from the member only on mount; a later change of the prop does not reach
  // them.
  const [role, setRole] = useState(member.role)
  const [teamIds, setTeamIds] = useState(teamsOf(member))
  const [ledIds, setLedIds] = useState(ledBy(member))
  const [removing, setRemoving] = useState(false)
  const { busy, error, run } = useCompanyAction()

  const toggleTeam = (id: string) => {
    setTeamIds(toggled(teamIds, id))
    // Dropped in both directions: leaving a team ends the lead, and a team that is ticked again
    // starts without it. So ledIds has no team that is absent from teamIds.
    setLedIds(ledIds.filter(each => each !== id))
  }
  const save = () =>
    run(async company => {
      const members = await company.members()
      // Without the fresh list there is nothing to combine with, so the failure is returned and no
      // update is sent.
      if (!members.ok) return members
      const now = members.data.find(({ user_id }) => user_id === member.user_id)
      // The member was removed while the dialog was open.
      if (!now) return failed('invalid_user')
      const led = withOwnIds(ledBy(member), ledIds, ledBy(now))
      // who was made the lead of a team belongs to it, though another admin has just taken them out
      const before = teamsOf(member).filter(id => ledBy(member).includes(id) || !ledIds.includes(id))
      const memberships = withOwnIds(before, teamIds, teamsOf(now)).map(teamId => ({
        teamId,
        isLead: led.includes(teamId),
      }))
      // The role is sent only if it was changed here, so saving a change of teams does not put
      // back an older role.
      return company.updateMember(member.user_id, {
        ...(role !== member.role && { role }),
        teams: memberships,
      })
    }, onClose)
  const remove = async () => {
    // The wait comes first so that the confirmation stays up, with its busy state, during the
    // request. After a failure the normal buttons return below the error.
    await run(company => company.removeMember(member.user_id), onClose)
    setRemoving(false)
  }
  // The member's present role is put first in the options if the viewer may not give it, so that
  // the select can still show it.
  return (
    <ModalDialog
      open
      title={t('company.manage.members.editTitle', { name })}
      description={member.email}
      closeLabel={t('company.manage.cancel')}
      onClose={onClose}
    >
      <div className={layout.lines}>
        <p className={layout.strong}>{t('company.manage.members.role')}</p>
        <Select
          label={t('company.manage.members.role')}
          options={optionsOf(roles.includes(member.role) ? roles : [member.role, ...roles], each =>
            t(`company.roles.${each}`),
          )}
          value={role}
          disabled={busy}
          onChange={setRole}
        />
        <Facts>{t('company.manage.members.roleHelp')}</Facts>
        <RoleGuideLine role={role} />
      </div>
      <div className={layout.lines}>
        <p className={layout.strong}>{t('company.manage.members.teams')}</p>
        {teams.length === 0 && <Note>{t('company.manage.teams.empty')}</Note>}
        {teams.map(({ id, name }) => (
          <div key={id} className={layout.wrap}>
            <div className={layout.grow}>
              <Check checked={teamIds.includes(id)} disabled={busy} onChange={() => toggleTeam(id)}>
                {name}
              </Check>
            </div>
            {teamIds.includes(id) && (
              <Check
                checked={ledIds.includes(id)}
                disabled={busy}
                onChange={() => setLedIds(toggled(ledIds, id))}
              >
                {t('company.manage.members.lead')}
              </Check>
            )}
          </div>
        ))}
      </div>
      <ErrorLine code={error} />
      {removing ? (
        <>
          <p>{t('company.manage.members.removeConfirm', { name, org })}</p>
          <ConfirmButtons
            confirmLabel={t('company.manage.members.removeYes')}
            busy={busy}
            onConfirm={remove}
            onClose={() => setRemoving(false)}
          />
        </>
      ) : (
        <div className={layout.buttons}>
          <Button variant="dangerSoft" disabled={busy} onClick={() => setRemoving(true)}>
            {t('company.manage.members.remove', { org })}
          </Button>
          <span className={layout.grow} />
          <Button disabled={busy} onClick={save}>
            {t(busy ? 'company.manage.saving' : 'company.manage.save')}
          </Button>
        </div>
      )}
    </ModalDialog>
  )
}
