/*
 * Works out who may open a meeting and handles its category. A choice still waiting on this
 * computer outweighs the row stored at the backend, which outweighs the company's default. Rows
 * are read straight from the `meeting_access` table, for one meeting or for all of a user's, while
 * category requests go through the company API.
 */
import { failed, succeeded } from '../../common/company/errors.ts'
import { isCategoryId, isUuid } from '../../common/company/ids.ts'
import { type CategorySuggestion, readSuggestion } from '../../common/company/meetings.ts'
import { oneOf, orNull, type Reader, record, text } from '../../common/company/readers.ts'
import {
  type MeetingVisibility,
  normalizeVisibility,
  participantIds,
  type VisibilityChoice,
} from '../../common/company/visibility.ts'
import { BackendError, type Tables } from '../accounts/backend-client.ts'
import { allRowsOf, rowsOf } from '../accounts/hosted-tables.ts'
import type { CompanyContext, CompanyOperations } from './context.ts'
import { done } from './transport.ts'

/** An older backend knows only these. */
const FIRST_COLUMNS = 'visibility,team_id,owner_user_id'
const ALL_COLUMNS = `${FIRST_COLUMNS},category,suggested_category,suggestion_state,participant_user_ids`

const readRow = record({
  visibility: normalizeVisibility,
  team_id: orNull(text),
  category: orNull(text),
  suggested_category: orNull(text),
  suggestion_state: oneOf(['pending', 'confirmed', 'dismissed'], null),
  participant_user_ids: participantIds,
})

/** Who may open one of the member's own meetings; null when nothing is stored. Rejects when it can't be read. */
export function storedVisibilityReader(tables: () => Tables) {
  // Takes a function so that each query, the fallback included, gets its tables afresh.
  return async (meetingId: string): Promise<MeetingVisibility | null> => {
    if (!isUuid(meetingId)) return null
    const select = (columns: string) =>
      rowsOf(tables().from('meeting_access').select(columns).eq('meeting_id', meetingId))
    // A 400 is taken to mean that a column is unknown, and the query is repeated with the first
    // three columns. Other errors go on to the caller, who must be able to tell a failed read from
    // a meeting with nothing stored.
    const [first] = await select(ALL_COLUMNS).catch(error => {
      if (error instanceof BackendError && error.status === 400) return select(FIRST_COLUMNS)
      throw error
    })
    // `first` is undefined when the meeting has no row; the answer is then the null visibility
    // itself, not an object.
    const row = readRow(first)
    return (
      row.visibility && {
        visibility: row.visibility,
        teamId: row.team_id,
        isDefault: false,
        category: row.category,
        suggestedCategory: row.suggested_category,
        suggestionState: row.suggestion_state,
        participantUserIds: row.participant_user_ids,
      }
    )
  }
}

export interface StoredChoices {
  /** By meeting, also of deleted ones. */
  choices: Map<string, VisibilityChoice>
  /** The member's meetings at the backend, whichever device they came from. */
  uploaded: string[]
}

export async function readStoredChoices(tables: Tables, userId: string): Promise<StoredChoices> {
  // The queries run side by side, and a failure of either rejects the whole, so no caller gets
  // choices without the list of uploads. `*` names no column, so this read needs no fallback for
  // older backends.
  const [rows, uploaded] = await Promise.all([
    allRowsOf<{ meeting_id: string }>(() =>
      tables.from('meeting_access').select('*').eq('owner_user_id', userId).order('meeting_id'),
    ),
    allRowsOf<{ id: string }>(() =>
      tables.from('meetings').select('id').eq('user_id', userId).is('deleted_at', null).order('id'),
    ),
  ])
  const choices = rows.map(row => {
    const { visibility, participant_user_ids: participants } = readRow(row)
    // a level that this version doesn't know is a choice all the same, and may be open to anybody
    return [row.meeting_id, { visibility: visibility ?? 'company', participants }] as const
  })
  return { choices: new Map(choices), uploaded: uploaded.map(({ id }) => id) }
}

/** Tells who may open one of the member's own meetings, and keeps its restricted category. */
export function meetingAccessOperations(
  { api, identity }: CompanyContext,
  storedVisibility: (meetingId: string) => Promise<MeetingVisibility | null>,
  pendingChoice: (meetingId: string) => Promise<VisibilityChoice | null>,
) {
  // Filled by successful answers alone, so a failed request is tried again next time. Saving a
  // category removes the entry, and the next `suggestCategory` asks the backend anew.
  const suggested = new Map<string, CategorySuggestion>()
  const ask = async <T>(meetingId: string, method: 'POST' | 'PUT', body: object, read: Reader<T>) =>
    isUuid(meetingId)
      ? api.request(`/meetings/${meetingId}/category`, read, { method, body })
      : failed('not_found', 404)

  return {
    visibility: async meetingId => {
      const me = await identity.getMe()
      if (!me.enterprise) return failed('not_enterprise', 403)
      const waiting = await pendingChoice(meetingId)
      // Undefined stands for a failed read, null for nothing stored. The next check depends on
      // that difference: null may be shown as the default, undefined may not.
      const stored = await storedVisibility(meetingId).catch(() => undefined)
      // the default would be a false statement about who can read the meeting
      if (!waiting && stored === undefined) return failed('unavailable')
      // Later spreads win. With a stored `team` row that has a category, and `participants`
      // waiting, the answer says `participants` with `teamId` null and `isWaiting` true, but keeps
      // the stored category. If the read failed while a choice waits, the category fields are
      // null.
      return succeeded<MeetingVisibility>({
        ...(stored ?? {
          visibility: me.policy.default_visibility ?? 'team',
          teamId: null,
          isDefault: true,
          category: null,
          suggestedCategory: null,
          suggestionState: null,
        }),
        ...(waiting && {
          visibility: waiting.visibility,
          teamId: null,
          participantUserIds: waiting.participants,
          isDefault: false,
          isWaiting: true,
        }),
      })
    },
    suggestCategory: async meetingId => {
      const cached = suggested.get(meetingId)
      if (cached) return succeeded(cached)
      const answer = await ask(meetingId, 'POST', { action: 'suggest' }, readSuggestion)
      if (answer.ok) suggested.set(meetingId, answer.data)
      return answer
    },
    dismissSuggestion: async meetingId => {
      const answer = await ask(meetingId, 'POST', { action: 'dismiss' }, done)
      // An empty suggestion is stored instead of deleting the entry, so that a later
      // `suggestCategory` is answered from here and doesn't ask for a new one.
      if (answer.ok) suggested.set(meetingId, { suggestion: null, method: 'dismissed', alreadyTagged: null })
      return answer
    },
    setCategory: async (meetingId, given) => {
      // Anything but a string counts as null and is sent as null, so just strings have to pass the
      // category check.
      const category = typeof given === 'string' ? given : null
      if (category !== null && !isCategoryId(category)) return failed('invalid_category', 400)
      const saved = record({
        category: orNull(text),
        visibility: level => normalizeVisibility(level) ?? 'participants',
      })
      const answer = await ask(meetingId, 'PUT', { category }, saved)
      if (answer.ok) suggested.delete(meetingId)
      return answer
    },
  } satisfies CompanyOperations
}
