/*
 * Turns the member's own requests, from identity and access to default visibility and notices,
 * into backend calls. Input is normalised before it is sent, and a visibility level that isn't
 * recognised in a reply may be replaced by a fallback. Saving the default also has the identity
 * read again, through `refreshingMe`.
 */
import { failed, succeeded } from '../../common/company/errors.ts'
import { readColleague, readMyAccess, readNotices } from '../../common/company/identity.ts'
import { isUuid } from '../../common/company/ids.ts'
import { count, field, list, record } from '../../common/company/readers.ts'
import { normalizeVisibility } from '../../common/company/visibility.ts'
import { type CompanyContext, type CompanyOperations, refreshingMe } from './context.ts'

const MAX_MARKED_NOTICES = 500

/** What concerns the signed-in member alone. */
export function memberOperations(context: CompanyContext) {
  const { api, identity } = context
  return {
    me: force => identity.getMe(force === true),
    myAccess: () => api.request('/my-access', readMyAccess),
    colleagues: () =>
      api.request(
        '/colleagues',
        field('colleagues', reply => list(readColleague)(reply).filter(({ userId }) => isUuid(userId))),
      ),
    myDefault: () =>
      api.request(
        '/my-default',
        record({
          visibility: normalizeVisibility,
          // `team` is also what `meetingAccessOperations` shows when the policy names no default.
          orgDefault: level => normalizeVisibility(level) ?? 'team',
        }),
      ),
    setMyDefault: async level => {
      const visibility = normalizeVisibility(level)
      if (!visibility) return failed('invalid_visibility')
      // If the reply holds no recognised level, the one just sent is reported as saved.
      const saved = field('visibility', answered => normalizeVisibility(answered) ?? visibility)
      return refreshingMe(context, api.request('/my-default', saved, { method: 'PUT', body: { visibility } }))
    },
    // Somebody outside a company gets an empty list without a request.
    notifications: async () =>
      (await identity.getMe()).enterprise
        ? api.request('/notifications', readNotices)
        : succeeded({ unread: 0, notifications: [] }),
    markNotificationsRead: given => {
      // `[3, 0, 7]` becomes `[3, 7]`. When no id is left, the body is `{}`, without an `ids`
      // field.
      const ids = list(count)(given)
        .filter(id => Number.isInteger(id) && id > 0)
        .slice(0, MAX_MARKED_NOTICES)
      return api.request('/notifications', field('marked', count), {
        method: 'POST',
        body: ids.length > 0 ? { ids } : {},
      })
    },
  } satisfies CompanyOperations
}
