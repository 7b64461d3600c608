/*
 * Answers requests about people, contacts and accounts by pairing a backend path with the reader
 * that shapes its reply. Ids are checked before they go into a path, and a malformed one gets
 * `not_found` without a request. Nothing is cached here, so repeated calls ask the backend again.
 */
import {
  readAccount,
  readAccountDetail,
  readContact,
  readContactDetail,
  readOrgChart,
  readPeople,
  readPersonDetail,
} from '../../common/company/directory.ts'
import { failed } from '../../common/company/errors.ts'
import { isDirectoryId } from '../../common/company/ids.ts'
import { field, list } from '../../common/company/readers.ts'
import { objectOf } from './arguments.ts'
import type { CompanyContext, CompanyOperations } from './context.ts'

/** A language model writes the insights while the request waits. */
const INSIGHTS_TIMEOUT_MS = 90_000

export function directoryOperations({ api }: CompanyContext) {
  const notFound = failed('not_found', 404)
  return {
    people: () => api.request('/people', readPeople),
    orgChart: () => api.request('/people/org-chart', readOrgChart),
    person: async (id, options) => {
      if (!isDirectoryId(id)) return notFound
      const { lang, insights } = objectOf(options)
      // Options are reduced to known values: `{ lang: 'fr', insights: 'yes' }` gives
      // `?lang=en&insights=0`. Insights, and the longer timeout with them, need a literal `true`.
      const path = `/people/${id}?lang=${lang === 'ja' ? 'ja' : 'en'}&insights=${insights === true ? 1 : 0}`
      return api.request(path, readPersonDetail, insights === true ? { timeoutMs: INSIGHTS_TIMEOUT_MS } : {})
    },
    contacts: () => api.request('/contacts', field('contacts', list(readContact))),
    contact: async id => (isDirectoryId(id) ? api.request(`/contacts/${id}`, readContactDetail) : notFound),
    directoryAccounts: () => api.request('/accounts', field('accounts', list(readAccount))),
    directoryAccount: async id =>
      isDirectoryId(id) ? api.request(`/accounts/${id}`, readAccountDetail) : notFound,
  } satisfies CompanyOperations
}
