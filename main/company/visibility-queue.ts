import { DAY_MS, HOUR_MS } from '../../common/clock.ts'
import { findCategory } from '../../common/company/categories.ts'
import { type CompanyFailure, type CompanyResult, failed, succeeded } from '../../common/company/errors.ts'
import type { MemberMe } from '../../common/company/identity.ts'
import { isUuid } from '../../common/company/ids.ts'
import { field, orNull, record, text } from '../../common/company/readers.ts'
import {
  choiceForNewMeetings,
  isOnlyMe,
  limitedBy,
  type MeetingVisibility,
  normalizeVisibility,
  normalizeVisibilityChoice,
  ONLY_ME,
  participantIds,
  sharedChoice,
  type VisibilityChoice,
  type VisibilityLevel,
  visibilityRank,
} from '../../common/company/visibility.ts'
import { logError } from '../basics/error-log.ts'
import { inBackground } from '../basics/in-background.ts'
import { KeyedLock } from '../basics/keyed-lock.ts'
import { backoffDelay } from '../sync/backoff.ts'
import type { CompanyContext, CompanyOperations } from './context.ts'
import type { StoredChoices } from './meeting-access.ts'
import type { PendingVisibilityEntry, PendingVisibilityFile } from './pending-visibility.ts'
import { done } from './transport.ts'

/** For a meeting that isn't in the library: longer than the trash keeps one, and than a crashed recording waits. */
const KEEP_UNKNOWN_MS = 60 * DAY_MS
const RETRY_AFTER_MS = 30_000
/** A first upload brings thousands of new meetings, which must not cost a request each. */
const SAME_IDENTITY_MS = 10_000
/** A membership that is learned of later than this after a recording may be newer than the recording. */
const SAME_MEMBERSHIP_MS = HOUR_MS

const EVERYBODY: VisibilityChoice = { visibility: 'company', participants: [] }

type Code = CompanyFailure['error']
/** Before the meeting is in the cloud these say nothing about it. */
const refusedMember: Code[] = ['forbidden', 'not_enterprise']
const refusedForGood: Code[] = [
  ...refusedMember,
  'invalid_visibility',
  'invalid_user',
  'invalid_category',
  'category_restricted',
]
/** These say nothing about the choice itself. */
const transientFailures: Code[] = [
  'network',
  'unavailable',
  'rate_limited',
  'sign_in_required',
  'server_not_configured',
]

interface VisibilityQueueDeps {
  file: PendingVisibilityFile
  /** Null for a meeting that isn't in the library. */
  isUploaded: (meetingId: string) => Promise<boolean | null>
  storedVisibility: (meetingId: string) => Promise<MeetingVisibility | null>
  storedChoices: (userId: string) => Promise<StoredChoices>
  listMeetings: () => Promise<Array<{ id: string }>>
  setMyDefault: (level: VisibilityLevel) => Promise<CompanyResult<VisibilityLevel>>
}

/**
 * Decides who may open a new meeting, however it came to be, and changes that: at once, or as soon as the meeting has
 * reached the backend, where it is open to whom the company's default allows until then. So a choice is kept from
 * before a meeting is first saved until the backend has confirmed it.
 */
export function visibilityQueue({ api, identity, scope }: CompanyContext, deps: VisibilityQueueDeps) {
  const { file, isUploaded, storedVisibility, storedChoices, listMeetings } = deps
  /** One change of a meeting at a time, so that an older choice never lands after a newer one. */
  const meetingLock = new KeyedLock()
  const pendingOf = async (meetingId: string) => (await file.of(scope.userId)).get(meetingId)
  let retry: NodeJS.Timeout | undefined
  let retries = 0
  let isLimited = false
  let earlierAreClosed = false
  /** For the new meetings of this run, in place of the member's default. */
  let chosen: VisibilityChoice | null = null

  /** A meeting in the cloud may never be pushed again. */
  function retryLater(): void {
    if (retry) return
    const drain = () => {
      retry = undefined
      inBackground('company', 'pending visibility choices failed', drainPendingVisibility)
    }
    retry = setTimeout(drain, backoffDelay(retries++, { baseMs: RETRY_AFTER_MS })).unref()
  }

  /**
   * Stores who may open a new meeting, unless it has a choice. It needs no network: what isn't known yet keeps the
   * meeting private. For `accessLike` see the library's hook.
   */
  async function expectMeeting(
    meetingId: string,
    userId: string | null,
    accessLike?: string[],
  ): Promise<void> {
    if (!userId) return
    const isOwn = userId === scope.userId
    // one that goes up again keeps its readers
    const me = isOwn && !accessLike?.includes(meetingId) ? identity.knownMember : null
    // the default is for recordings, and doesn't narrow what all parts of a merged meeting are open to
    const known = me ? choiceForNewMeetings(me, chosen ?? (accessLike ? EVERYBODY : null)) : undefined
    const promised = accessLike?.length === 0 ? ONLY_ME : known
    const plan =
      promised && chosen && !accessLike
        ? { choice: promised }
        : { choice: ONLY_ME, undecided: { mergedFrom: accessLike ?? [], promised } }
    await file.add([[meetingId, { userId, at: Date.now(), ...plan }]])
    // the parts of a merged meeting may soon be deleted
    if (isOwn)
      inBackground('company', 'a meeting has no visibility choice yet', () => decidedEntry(meetingId))
  }

  /** The waiting entry, decided as soon as it is known who the member is. */
  async function decidedEntry(meetingId: string): Promise<PendingVisibilityEntry | undefined> {
    const entry = await pendingOf(meetingId)
    if (!entry?.undecided) return entry
    const { userId, at, undecided } = entry
    const { mergedFrom, promised } = undecided
    // offline a merged meeting can be decided all the same, because no default counts for it
    const me =
      (await identity.refresh(at - SAME_IDENTITY_MS)) ?? (mergedFrom.length > 0 ? identity.knownMember : null)
    if (!me || scope.signal.aborted) return entry
    const decide = async (member: MemberMe) => {
      const isMerged = mergedFrom.length > 0
      const access = isMerged
        ? await mergedAccess(member, meetingId, mergedFrom)
        : { choice: choiceForNewMeetings(member) }
      if (promised) return { ...access, choice: limitedBy(promised, access.choice) }
      return isMerged || Date.now() - at < SAME_MEMBERSHIP_MS ? access : { choice: ONLY_ME }
    }
    await file.replace(meetingId, entry, me.enterprise ? { userId, at, ...(await decide(me)) } : undefined)
    return pendingOf(meetingId)
  }

  async function mergedAccess({ policy }: MemberMe, meetingId: string, partIds: string[]) {
    const parts = await Promise.all(
      partIds.map(async id => {
        const waiting = id === meetingId ? undefined : await decidedEntry(id)
        const stored = await storedVisibility(id).catch(() => null)
        const choice = stored && {
          visibility: stored.visibility,
          participants: stored.participantUserIds ?? [],
        }
        return { choice: waiting?.choice ?? choice, category: waiting?.category ?? stored?.category }
      }),
    )
    const categories = parts.flatMap(({ category }) => category ?? [])
    const isStrict = (id: string) =>
      findCategory(policy.restricted_categories, id)?.visibility !== 'executive'
    const category = categories.find(isStrict) ?? categories[0]
    return { choice: sharedChoice(parts.map(({ choice }) => choice)), ...(category && { category }) }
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

  async function applyEntry(meetingId: string, { choice, category }: PendingVisibilityEntry) {
    const result = await applyChoice(meetingId, choice)
    if (!result.ok || !category) return result
    const tagged = await api.request(`/meetings/${meetingId}/category`, done, {
      method: 'PUT',
      body: { category },
    })
    // the meeting has one already, perhaps from a try whose answer got lost; or the company has dropped it
    return !tagged.ok && ['admin_only', 'invalid_category'].includes(tagged.error) ? result : tagged
  }

  function applyPendingVisibility(meetingId: string): Promise<boolean> {
    return meetingLock.run(meetingId, async () => {
      const entry = await decidedEntry(meetingId)
      return entry !== undefined && applyWaiting(meetingId, entry)
    })
  }

  async function applyWaiting(meetingId: string, entry: PendingVisibilityEntry): Promise<boolean> {
    const result = await applyEntry(meetingId, entry)
    isLimited = !result.ok && result.error === 'rate_limited'
    if (result.ok && entry.undecided) {
      // it stays private until the member's default is known
      retryLater()
      return false
    }
    if (!result.ok && result.error === 'executive_role_only' && entry.choice.visibility === 'executive') {
      // the owner has lost the role since choosing; the company's default would be wider than what they chose
      const onlyMe = { ...entry, choice: ONLY_ME }
      await file.replace(meetingId, entry, onlyMe)
      return applyWaiting(meetingId, onlyMe)
    }
    if (result.ok) {
      retries = 0
      await file.replace(meetingId, entry)
      return true
    }
    const uploaded = await isUploaded(meetingId)
    const isOver =
      uploaded === null
        ? Date.now() - entry.at > KEEP_UNKNOWN_MS
        : uploaded && refusedForGood.includes(result.error)
    if (isOver) await file.replace(meetingId, entry)
    else if (uploaded || transientFailures.includes(result.error)) retryLater()
    return false
  }

  /**
   * Joining a company opens nothing: what has no choice yet was recorded before, or while the member was removed. Like
   * a merged meeting's parts, each is asked for once more before it is closed: it may have been shared elsewhere since.
   */
  async function closeEarlierMeetings(userId: string): Promise<void> {
    const [{ choices, uploaded }, here] = await Promise.all([storedChoices(userId), listMeetings()])
    const ids = new Set([...here.map(({ id }) => id), ...uploaded].filter(isUuid))
    const at = Date.now()
    if (scope.signal.aborted) return
    await file.add(
      [...ids]
        .filter(id => !choices.has(id))
        .map(id => [id, { userId, choice: ONLY_ME, at, undecided: { mergedFrom: [id] } }]),
    )
  }

  /**
   * Before zero-access encryption ends, which has kept colleagues out whatever a meeting's level said. Rejects unless
   * the backend has closed everything that it holds.
   */
  async function closeMeetings(): Promise<void> {
    const me = await identity.refresh()
    if (!me) throw new Error('nobody knows whether the account has colleagues')
    const { userId } = scope
    if (!userId || !me.enterprise) return
    const { choices, uploaded } = await storedChoices(userId)
    for (const [id] of await file.of(userId)) await decidedEntry(id)
    const waiting = await file.of(userId)
    const at = Date.now()
    // a deleted meeting may be restored
    const open = [...new Set([...uploaded, ...choices.keys(), ...waiting.keys()])].filter(
      id => !isOnlyMe(waiting.get(id)?.choice ?? choices.get(id)),
    )
    await file.set(open.map(id => [id, { ...waiting.get(id), userId, choice: ONLY_ME, at }]))
    // the user waits, and there may be thousands
    await drainPendingVisibility(8)
    const now = await storedChoices(userId)
    if (scope.signal.aborted || !now.uploaded.every(id => isOnlyMe(now.choices.get(id))))
      throw new Error('some meetings could not be closed')
  }

  async function drainPendingVisibility(atOnce = 1): Promise<void> {
    const isMember = (await identity.getMeIfKnown())?.enterprise
    if (!isMember) earlierAreClosed = false
    else if (scope.userId && !earlierAreClosed) {
      earlierAreClosed = await closeEarlierMeetings(scope.userId).then(
        () => true,
        error => {
          logError('company', 'the meetings from before the membership could not be closed yet', error)
          retryLater()
          return false
        },
      )
    }
    // what is open too widely comes first
    const waiting = [...(await file.of(scope.userId))].sort(
      ([, one], [, other]) => visibilityRank[one.choice.visibility] - visibilityRank[other.choice.visibility],
    )
    const applyNext = async (): Promise<void> => {
      const [meetingId] = waiting.shift() ?? []
      const me = await identity.getMeIfKnown()
      if (!meetingId || scope.signal.aborted) return
      if (me?.enterprise === false) await decidedEntry(meetingId)
      else if (!(await applyPendingVisibility(meetingId)) && isLimited) return
      return applyNext()
    }
    await Promise.all(Array.from({ length: atOnce }, applyNext))
  }

  const operations = {
    setParticipants,

    newMeetings: async () => {
      const me = await identity.getMe()
      return me.enterprise ? succeeded(choiceForNewMeetings(me, chosen)) : failed('not_enterprise', 403)
    },

    chooseForNewMeetings: async (given, remember) => {
      const choice = normalizeVisibilityChoice(given)
      if (!choice) return failed('invalid_visibility', 400)
      chosen = choice
      const saved = remember ? await deps.setMyDefault(choice.visibility) : succeeded(choice.visibility)
      // from here on the default says the same, also once another device changes it; but it can't name people
      const isDefault = identity.knownMember?.myDefault === choice.visibility
      if (remember && isDefault && choice.participants.length === 0 && chosen === choice) chosen = null
      return saved
    },
    pendingVisibility: async meetingId => {
      const entry = await decidedEntry(meetingId)
      return (entry?.undecided ? entry.undecided.promised : entry?.choice) ?? null
    },

    setVisibility: async (meetingId, level, teamId) => {
      if (!isUuid(meetingId)) return failed('not_found', 404)
      const visibility = normalizeVisibility(level)
      if (!visibility) return failed('invalid_visibility', 400)
      return meetingLock.run(meetingId, async () => {
        const result = await putVisibility(meetingId, visibility, teamId)
        const outdated = result.ok && (await decidedEntry(meetingId))
        if (outdated) {
          const choice = { visibility, participants: [] }
          await file.replace(meetingId, outdated, outdated.category ? { ...outdated, choice } : undefined)
        }
        return result
      })
    },

    queueVisibility: async (meetingId, given) => {
      const choice = normalizeVisibilityChoice(given)
      if (!isUuid(meetingId) || !choice) return failed('invalid_visibility')
      if (!scope.userId) return failed('sign_in_required', 401)
      if ((await identity.getMeIfKnown())?.enterprise === false) return failed('not_enterprise', 403)
      const { userId } = scope
      // a recording that goes on after a change of account stays with whoever began it
      if (await file.belongsToAnother(meetingId, userId)) return failed('not_found', 404)
      return meetingLock.run(meetingId, async () => {
        const earlier = await pendingOf(meetingId)
        const entry = {
          userId,
          choice,
          at: Date.now(),
          ...(earlier?.category && { category: earlier.category }),
        }
        await file.set([[meetingId, entry]])
        const result = await applyEntry(meetingId, entry)
        // "not_found": the meeting hasn't reached the backend yet
        const waits =
          !result.ok &&
          (result.error === 'not_found' ||
            transientFailures.includes(result.error) ||
            (refusedMember.includes(result.error) && !(await isUploaded(meetingId))))
        if (waits) {
          if (transientFailures.includes(result.error)) retryLater()
          return succeeded('queued' as const)
        }
        await file.replace(meetingId, entry, result.ok ? undefined : earlier)
        return result.ok ? succeeded('applied' as const) : result
      })
    },
  } satisfies CompanyOperations

  return { operations, expectMeeting, closeMeetings, applyPendingVisibility, drainPendingVisibility }
}
