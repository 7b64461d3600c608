import { useMemo, useRef } from 'react'
import type { VaultEntity, VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import type { EntityDetail } from '../../../common/memory/views.ts'
import { isMemoryUnavailable } from '../../memory/client/api.ts'
import { useMemoryQuery } from '../../memory/client/query.ts'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useVault } from '../../store/vault.ts'
import { type ContactInsights, meetingFigures, personInsights } from '../model/insights.ts'
import { personMeetingTimeline } from '../model/timeline.ts'
import { withoutExcludedMeetings } from '../model/vault-reading.ts'

/** What the identity store and the memory know about somebody. A contact that was hidden is found too. */
export function usePerson(entityId: string) {
  const meetings = useMeetingStore(state => state.meetings)
  const vault = useVault()
  const store = vault.data
  const found = useMemo(() => store && personInsights(store, entityId, meetings), [store, entityId, meetings])
  // a merged contact that is hidden while its page is open is known to the memory under its own id only
  const lastId = useRef(entityId)
  if (found) lastId.current = found.entity.id

  const id = lastId.current
  const memory = useMemoryQuery(['entity', id], api => api.entity(id))
  const isUnavailable = memory.isError && isMemoryUnavailable(memory.error)
  const detail: EntityDetail | null = isUnavailable ? null : (memory.data ?? null)
  const person = useMemo(() => {
    if (!store) return null
    if (found) return { store, insights: withMentions(found, store, meetings, detail) }
    if (!detail) return null
    const withHidden = { ...store, entities: { ...store.entities, [detail.id]: hiddenEntity(detail) } }
    const insights = personInsights(withHidden, detail.id, meetings)
    return insights && { store: withHidden, insights }
  }, [store, found, meetings, detail])
  return {
    vault,
    memory,
    isLoading: !memory.isFetched || (!person && vault.isFetching),
    person,
    detail,
    memoryFailed: memory.isError && !isUnavailable && !detail,
  }
}

/** The identity store, as pages see it, leaves hidden contacts out. */
function hiddenEntity({ id, kind, name, aliases, meetings, employment }: EntityDetail): VaultEntity {
  const job = employment.find(({ current }) => current)
  return {
    id,
    kind,
    name,
    aliases,
    attributes: { ...(job?.role && { role: job.role }), ...(job && { org: job.orgName }) },
    notes: '',
    meetingIds: [],
    attendedMeetingIds: meetings.filter(({ attended }) => attended).map(({ meetingId }) => meetingId),
    createdAt: '',
    updatedAt: '',
  }
}

/** An organisation attends no meeting: those that are about it count. */
function withMentions(
  insights: ContactInsights,
  store: VaultStore,
  meetings: readonly MeetingIndexEntry[],
  detail: EntityDetail | null,
): ContactInsights {
  const { entity } = insights
  if (entity.kind === 'person' || !detail) return insights
  const attendedMeetingIds = detail.meetings.map(({ meetingId }) => meetingId)
  const timeline = personMeetingTimeline(
    { ...entity, attendedMeetingIds },
    withoutExcludedMeetings(store, meetings),
  )
  return { ...insights, ...meetingFigures(timeline) }
}
