import { type CompanyFailure, type CompanyResult, failed, succeeded } from '../../common/company/errors.ts'
import { isUuid } from '../../common/company/ids.ts'
import { field, orNull, record, text } from '../../common/company/readers.ts'
import {
  normalizeVisibility,
  normalizeVisibilityChoice,
  participantIds,
  type VisibilityChoice,
  type VisibilityLevel,
} from '../../common/company/visibility.ts'
import { inBackground } from '../basics/in-background.ts'
import { KeyedLock } from '../basics/keyed-lock.ts'
import type { CompanyContext, CompanyOperations } from './context.ts'
import type { PendingVisibilityFile } from './pending-visibility.ts'

const KEEP_PENDING_MS = 168 * 3_600_000
const RETRY_AFTER_MS = 30_000

type Code = CompanyFailure['error']
const refusedForGood: Code[] = ['forbidden', 'not_enterprise', 'invalid_visibility']
/** These say nothing about the choice itself. */
const transientFailures: Code[] = [
  'network',
  'unavailable',
  'rate_limited',
  'sign_in_required',
  'server_not_configured',
]

/** Changes who may open a meeting: at once, or as soon as the meeting has reached the backend. */
export function visibilityQueue({ api, identity, scope, now }: CompanyContext, file: PendingVisibilityFile) {
  /** One change of a meeting at a time, so that an older choice never lands after a newer one. */
  const meetingLock = new KeyedLock()
  const pendingOf = async (meetingId: string) => (await file.of(scope.userId)).get(meetingId)
  let retry: NodeJS.Timeout | undefined

  /** A meeting in the cloud stays at the company's default until its choice arrives, and may never be pushed again. */
  function retryAfter({ error }: CompanyFailure): void {
    if (retry || !transientFailures.includes(error)) return
    retry = setTimeout(() => {
      retry = undefined
      inBackground('company', 'pending visibility choices failed', drainPendingVisibility)
    }, RETRY_AFTER_MS).unref()
  }

  function putVisibility(meetingId: string, visibility: VisibilityLevel, teamId: string | null) {
    const saved = record({
      visibility: answered => normalizeVisibility(answered) ?? visibility,
      teamId: orNull(text),
    })
    const body = { visibility, teamId: visibility === 'team' && isUuid(teamId) ? teamId : null }
    return api.request(`/meetings/${meetingId}/visibility`, saved, { method: 'PUT', body })
  }

  async function setParticipants(meetingId: string, given: string[]): Promise<CompanyResult<string[]>> {
    if (!isUuid(meetingId)) return failed('not_found', 404)
    const userIds = participantIds(given)
    const saved = field('participantUserIds', ids => (Array.isArray(ids) ? participantIds(ids) : userIds))
    return api.request(`/meetings/${meetingId}/participants`, saved, { method: 'PUT', body: { userIds } })
  }

  async function applyChoice(meetingId: string, choice: VisibilityChoice): Promise<CompanyResult<unknown>> {
    if (!isUuid(meetingId)) return failed('invalid_visibility')
    const result = await putVisibility(meetingId, choice.visibility, null)
    return result.ok && choice.visibility === 'participants'
      ? setParticipants(meetingId, choice.participants)
      : result
  }

  function applyPendingVisibility(meetingId: string): Promise<boolean> {
    return meetingLock.run(meetingId, async () => {
      const entry = await pendingOf(meetingId)
      if (!entry) return false
      const result = await applyChoice(meetingId, entry.choice)
      // the owner has lost the role since choosing; the company's default would be wider than what they chose
      if (!result.ok && result.error === 'executive_role_only')
        await putVisibility(meetingId, 'participants', null)
      const isExpired = !result.ok && result.error !== 'network' && now() - entry.at > KEEP_PENDING_MS
      if (result.ok || isExpired || refusedForGood.includes(result.error))
        await file.replace(meetingId, entry)
      else retryAfter(result)
      return result.ok
    })
  }

  async function drainPendingVisibility(): Promise<void> {
    for (const meetingId of (await file.of(scope.userId)).keys()) {
      if (!scope.signal.aborted) await applyPendingVisibility(meetingId)
    }
  }

  const operations = {
    setParticipants,
    pendingVisibility: async meetingId => (await pendingOf(meetingId))?.choice ?? null,

    setVisibility: async (meetingId, level, teamId) => {
      if (!isUuid(meetingId)) return failed('not_found', 404)
      const visibility = normalizeVisibility(level)
      if (!visibility) return failed('invalid_visibility', 400)
      const outdated = await pendingOf(meetingId)
      return meetingLock.run(meetingId, async () => {
        const result = await putVisibility(meetingId, visibility, teamId)
        if (result.ok && outdated) await file.replace(meetingId, outdated)
        return result
      })
    },

    queueVisibility: async (meetingId, given) => {
      const choice = normalizeVisibilityChoice(given)
      if (!isUuid(meetingId) || !choice) return failed('invalid_visibility')
      if (!scope.userId) return failed('sign_in_required', 401)
      if ((await identity.getMeIfKnown())?.enterprise === false) return failed('not_enterprise', 403)
      const entry = { userId: scope.userId, choice, at: now() }
      return meetingLock.run(meetingId, async () => {
        const earlier = await pendingOf(meetingId)
        await file.set(meetingId, entry)
        const result = await applyChoice(meetingId, choice)
        // "not_found": the meeting hasn't reached the backend yet
        if (!result.ok && (result.error === 'not_found' || transientFailures.includes(result.error))) {
          retryAfter(result)
          return succeeded('queued' as const)
        }
        await file.replace(meetingId, entry, result.ok ? undefined : earlier)
        return result.ok ? succeeded('applied' as const) : result
      })
    },
  } satisfies CompanyOperations

  return { operations, applyPendingVisibility, drainPendingVisibility }
}
