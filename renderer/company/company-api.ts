import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { type CompanyResult, failed } from '../../common/company/errors.ts'
import { bridge } from '../bridge/pellwyn.ts'

export type CompanyApi = Pellwyn['company']
export type CompanyCall<T> = (company: CompanyApi) => Promise<CompanyResult<T>>

export const companyApi = (): CompanyApi | undefined => bridge()?.company

/** Never rejects: a call that gets no answer reads as the error "network". */
export async function askCompany<T>(call: CompanyCall<T>): Promise<CompanyResult<T>> {
  const company = companyApi()
  return company ? call(company).catch(() => failed('network')) : failed('network')
}

/** The main process keeps the answer, so it is there at once when it was asked for before. */
export async function hasAgenticSearch(): Promise<boolean> {
  return (
    (await companyApi()
      ?.agenticAvailable()
      .catch(() => false)) === true
  )
}

/** The letter tells who asked: "c" the company page, "s" a scoped chat, "m" the chat beside a meeting. */
export function newCompanyRequestId(asker: 'c' | 's' | 'm' = 'c'): string {
  return asker + Date.now().toString(36) + Math.random().toString(36).slice(2, 8).padEnd(6, '0')
}
