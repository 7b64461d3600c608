/** Highest first. The backend enforces every right again: these rules only decide what the pages offer. */
export const companyRoles = ['owner', 'admin', 'executive', 'lead', 'member'] as const
export type CompanyRole = (typeof companyRoles)[number]

/** How many meetings a member may read, narrow to wide. */
export const accessLevels = ['own', 'team', 'team_company', 'teams_plus', 'all'] as const
export type AccessLevel = (typeof accessLevels)[number]

export function isExecutiveRole(role: CompanyRole | null | undefined): boolean {
  return role === 'owner' || role === 'admin' || role === 'executive'
}

/** "owner" is never given: the company is handed over instead. */
export function grantableRoles(role: CompanyRole | null | undefined): CompanyRole[] {
  return role === 'owner' ? ['member', 'lead', 'executive', 'admin'] : ['member', 'lead', 'executive']
}

export function memberPermissions(
  me: { userId: string; role: CompanyRole | null; can: { admin: boolean } },
  member: { user_id: string; role: CompanyRole },
): { edit: boolean; remove: boolean; roles: CompanyRole[] } {
  const allowed =
    me.can.admin &&
    member.role !== 'owner' &&
    member.user_id !== me.userId &&
    (member.role !== 'admin' || me.role === 'owner')
  return { edit: allowed, remove: allowed, roles: allowed ? grantableRoles(me.role).reverse() : [] }
}

export const MAX_EMERGENCY_HOLDERS = 2

export function toggleKeepTwo(ids: readonly string[], id: string): string[] {
  return ids.includes(id) ? ids.filter(each => each !== id) : [...ids, id].slice(-MAX_EMERGENCY_HOLDERS)
}

export function memberDisplayName(member: { full_name?: string; name?: string; email?: string }): string {
  return (member.full_name || member.name || member.email || '').trim()
}
