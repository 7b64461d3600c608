/*
 * Shows the company's members with their role, teams and joining date, and above them an invite
 * panel for admins and a guide to the roles. Rights are worked out per row from the viewer and the
 * member together, and they decide whether the row has an edit button. Pressing it stores the
 * member, which mounts the edit dialog with the roles that this viewer may give to that member.
 */
import { Lock } from 'lucide-react'
import { useState } from 'react'
import type { CompanyMember } from '../../../../common/company/administration.ts'
import type { MemberMe } from '../../../../common/company/identity.ts'
import { memberDisplayName, memberPermissions } from '../../../../common/company/roles.ts'
import { Button } from '../../../kit/Button.tsx'
import { Card } from '../../../kit/Card.tsx'
import { Tag } from '../../../kit/Chip.tsx'
import { formatShortDate } from '../../../texts/short-date.ts'
import { Facts, ListRow, LoadState, Section } from '../../controls/Blocks.tsx'
import { RoleGuide } from '../../controls/RoleGuide.tsx'
import { useMembers, useTeams } from '../../controls/requests.ts'
import { dotted, useCompanyTexts } from '../../controls/texts.ts'
import { AdminTable } from '../AdminTable.tsx'
import { InvitePanel } from './InvitePanel.tsx'
import { MemberEditDialog } from './MemberEditDialog.tsx'

/**
 * The viewer is needed in three places: to show the invite panel, to mark their own row and to
 * work out what they may change in others.
 */
export function AdminMembersTab({ me }: { me: MemberMe }) {
  const { t, lang } = useCompanyTexts()
  const members = useMembers()
  // Only the edit dialog uses this list, so it is empty rather than undefined while there is no
  // data, and the member list does not wait for it.
  const teams = useTeams().data ?? []
  // The member as listed when the button was pressed. The dialog compares against this copy when
  // it saves, and setting null unmounts it together with its unsaved choices.
  const [editing, setEditing] = useState<CompanyMember | null>(null)
  // In a row, joining the names of no teams gives an empty string, which is falsy, so the text for
  // having no teams takes its place.
  return (
    <>
      {me.can.admin && (
        <Card>
          <Section title={t('company.manage.members.inviteTitle')}>
            <InvitePanel />
          </Section>
        </Card>
      )}
      <RoleGuide highlight={me.role} />
      <Section title={t('company.manage.tabs.members')}>
        <LoadState query={members} />
        <AdminTable
          label={t('company.manage.tabs.members')}
          rows={members.data}
          rowKey={({ user_id }) => user_id}
          empty={t('company.manage.members.empty')}
        >
          {member => (
            <ListRow
              title={
                <>
                  {memberDisplayName(member)}
                  <Tag>{t(`company.roles.${member.role}`)}</Tag>
                  {member.user_id === me.userId && <Tag tone="accent">{t('company.manage.members.you')}</Tag>}
                  {member.protected && <Tag icon={Lock}>{t('company.manage.members.protectedNote')}</Tag>}
                </>
              }
              aside={
                memberPermissions(me, member).edit && (
                  <Button variant="secondary" size="sm" onClick={() => setEditing(member)}>
                    {t('company.manage.members.edit')}
                  </Button>
                )
              }
            >
              <Facts>
                {dotted(
                  member.email,
                  member.teams.map(({ name }) => name).join(', ') || t('company.manage.members.noTeams'),
                  formatShortDate(member.joined_at, lang),
                )}
              </Facts>
            </ListRow>
          )}
        </AdminTable>
      </Section>
      {editing && (
        <MemberEditDialog
          member={editing}
          teams={teams}
          roles={memberPermissions(me, editing).roles}
          onClose={() => setEditing(null)}
        />
      )}
    </>
  )
}
