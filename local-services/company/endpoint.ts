import type { CompanyErrorCode } from '../../common/company/errors.ts'
import { type CompanyRole, isExecutiveRole } from '../../common/company/roles.ts'
import type { Route } from '../router.ts'
import type { Company, Member } from './company.ts'
import type { Meeting } from './meetings.ts'

export interface Call {
  company: Company
  me: Member
  /** All meetings of the company, newest first, whoever may open them. */
  meetings: Meeting[]
  usesZeroAccess: (userId: string) => boolean
  body: Record<string, unknown>
  id: string
  url: URL
}

export const rights = {
  member: () => true,
  oversee: isExecutiveRole,
  admin: (role: CompanyRole) => role === 'owner' || role === 'admin',
}

/** What it returns is sent as JSON, unless it is a `Response`. */
export type Answer = (call: Call) => unknown
/** By route below /api/enterprise. */
export type Endpoints = Record<`${Route['method']} /${string}`, Answer>

export class Refusal extends Error {
  readonly status: number
  readonly body: object

  constructor(status: number, error: CompanyErrorCode, detail: object = {}) {
    super(error)
    this.status = status
    this.body = { error, ...detail }
  }
}

export function refuse(status: number, error: CompanyErrorCode, detail?: object): never {
  throw new Refusal(status, error, detail)
}

/** The entry that the path names. */
export const entryOf = <Entry extends { id: string }>(entries: Entry[], { id }: Call): Entry =>
  entries.find(entry => entry.id === id) ?? refuse(404, 'not_found')

export const memberById = (company: Company, userId: unknown): Member =>
  company.members.find(member => member.userId === userId) ?? refuse(400, 'invalid_user')

export const teamById = (company: Company, teamId: unknown) =>
  company.teams.find(team => team.id === teamId) ?? refuse(400, 'invalid_team')
