/*
 * Gives company calls one result type, told apart by `ok`: a success with data, or a failure with
 * a code from a fixed list. `normalizeCompanyError` finds that code from what the backend sent and
 * the HTTP status, and `companyErrorDetail` picks the extra facts out of the body.
 */
import { isRecord } from '../values.ts'
import { normalizeVisibility, type VisibilityLevel } from './visibility.ts'

export const companyErrorCodes = [
  'sign_in_required',
  'not_enterprise',
  'admin_only',
  'forbidden',
  'owner_only',
  'protected',
  'no_org',
  'not_found',
  'no_key',
  'key_mismatch',
  'rate_limited',
  'llm_unavailable',
  'server_not_configured',
  'invalid_visibility',
  'invalid_team',
  'restricted',
  'executive_role_only',
  'category_restricted',
  'invalid_category',
  'not_holder',
  'invalid_question',
  'network',
  'unavailable',
  'invalid_email',
  'invalid_user',
  'invalid_role',
  'invalid_level',
  'invalid_name',
  'duplicate_name',
  'invalid_defaults',
  'invalid_policy',
  'owner_role_fixed',
  'cannot_remove_owner',
  'cannot_remove_self',
  'too_many',
  'second_admin_required',
  'not_pending',
  'not_active',
  'expired',
  'invalid_action',
] as const
export type CompanyErrorCode = (typeof companyErrorCodes)[number]

export interface CompanyErrorDetail {
  category?: string | null
  emergencyAvailable?: boolean
  maxVisibility?: VisibilityLevel | null
}

export interface CompanyFailure {
  ok: false
  /**
   * 'cancelled' isn't among the known codes, so `normalizeCompanyError` can't return it, whatever
   * the backend sends.
   */
  error: CompanyErrorCode | 'cancelled'
  status?: number
  detail?: CompanyErrorDetail
}
export type CompanyResult<T> = { ok: true; data: T } | CompanyFailure

export const succeeded = <T>(data: T): CompanyResult<T> => ({ ok: true, data })

/**
 * Without a status the key is left out, not set to undefined.
 */
export const failed = (error: CompanyFailure['error'], status?: number): CompanyFailure =>
  status === undefined ? { ok: false, error } : { ok: false, error, status }

const codeOfStatus: Record<number, CompanyErrorCode> = {
  401: 'sign_in_required',
  403: 'forbidden',
  404: 'not_found',
  429: 'rate_limited',
}

/** The backend's own code wins over the status. */
export function normalizeCompanyError(code: unknown, status: number): CompanyErrorCode {
  const given = typeof code === 'string' ? code.trim() : ''
  // ' forbidden ' with 500 gives 'forbidden'; an unknown code gives 'rate_limited' with 429 and
  // 'unavailable' with 500.
  return companyErrorCodes.find(known => known === given) ?? codeOfStatus[status] ?? 'unavailable'
}

export function companyErrorDetail(body: unknown): CompanyErrorDetail | undefined {
  if (!isRecord(body)) return undefined
  const detail: CompanyErrorDetail = {}
  // The `in` checks keep a missing key apart from an empty one: without `category` the field stays
  // unset, while a value that isn't text gives null.
  if ('category' in body) detail.category = typeof body.category === 'string' ? body.category : null
  // Only a literal true counts, so 'true' or 1 gives false.
  if ('emergencyAvailable' in body) detail.emergencyAvailable = body.emergencyAvailable === true
  if ('max_visibility' in body) detail.maxVisibility = normalizeVisibility(body.max_visibility)
  return Object.keys(detail).length > 0 ? detail : undefined
}
