/*
 * Links a meeting's speaker to a contact, or only gives them a label. linkSpeaker first settles
 * the contact and the label. While the meeting is live it then just forgets the cached briefing
 * and answers. Otherwise it writes to the library, then to the database through storeLink, and
 * announces the change last.
 */
import type { SpeakerLink, SpeakerLinkResult } from '../../../common/memory/live.ts'
import { defaultSpeakerLabel } from '../../../common/speakers/speaker-labels.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import { createNamesake, ensureEntityByName } from '../contacts/ensure-entity.ts'
import type { MemoryContext } from '../context/context.ts'
import { onMeetingEvent } from '../context/queue-work.ts'
import { isUnlinked } from '../indexing/speakers.ts'
import { moveOwnWords } from '../review/move-own-words.ts'
import { insertAudit } from '../rows/audit.ts'
import { addAttendee } from '../rows/relink-speakers.ts'
import { repointEntity } from '../rows/repoint.ts'
import { insertRow } from '../rows/write-row.ts'
import { dropLiveContext } from './live-context.ts'

interface Link {
  meetingId: string
  speakerId: number
  label: string
  entityId: string | null
}

/** Says who a speaker is. While the meeting runs its page keeps that, and saves it with the meeting. */
export async function linkSpeaker(
  ctx: MemoryContext,
  request: SpeakerLink,
  library: Pick<RecordingService, 'updateSpeakerLabel'>,
): Promise<SpeakerLinkResult> {
  const { meetingId, speakerId } = request
  const typed = request.label.trim()
  // The wish for a new person wins over createIfMissing: with a Di already known, somebodyNew
  // makes person:di-2 where createIfMissing finds person:di again.
  const create = request.somebodyNew ? createNamesake : request.createIfMissing ? ensureEntityByName : null
  const entityId = request.entityId || (create && typed ? await create(ctx, typed, 'person') : null)
  const label = typed || ctx.names().name(entityId) || defaultSpeakerLabel(speakerId)
  // No change is announced on this path, so the meeting's cached briefing has to be dropped by
  // hand. A contact made above stays, although no link is stored.
  if (request.live) {
    dropLiveContext(ctx, meetingId)
    return { entityId, label, resolvedItems: 0 }
  }
  // The library goes first: when it throws, none of the steps below run and the items keep their
  // unnamed speaker.
  await library.updateSpeakerLabel(meetingId, speakerId, label, entityId)
  const linked = { speakerId, label, entityId }
  moveOwnWords(ctx, meetingId, line => (line.speaker_id === speakerId ? linked : null))
  const resolvedItems = ctx.db.tx(() => storeLink(ctx, { meetingId, speakerId, label, entityId }))
  if (entityId && isUnlinked(ctx.identity.store, entityId, meetingId))
    await ctx.identity.applyOps([
      { op: 'setPersonMeetingAttendance', person: entityId, meetingId, attending: true },
    ])
  onMeetingEvent(ctx, 'speakersChanged', meetingId)
  ctx.emitChanged([entityId])
  return { entityId, label, resolvedItems }
}

/** Returns how many references of items moved from the unnamed speaker to the contact. */
function storeLink(ctx: MemoryContext, { meetingId, speakerId, label, entityId }: Link): number {
  const { db } = ctx
  const speaker = { meeting_id: meetingId, speaker_id: speakerId, label, entity_id: entityId }
  insertRow(db, 'meeting_speakers', speaker, 'OR REPLACE')
  // Without a contact the row above still keeps the label, but there is nobody to move items to,
  // and no audit entry is written.
  if (!entityId) return 0
  const moved = repointEntity(db, `speaker:${meetingId}:${speakerId}`, entityId)
  db.run(
    'UPDATE evidence SET speaker_entity_id = ? WHERE meeting_id = ? AND speaker_id = ?',
    entityId,
    meetingId,
    speakerId,
  )
  addAttendee(db, meetingId, entityId)
  insertAudit(db, {
    op: 'link_speaker',
    targetType: 'meeting_link',
    targetId: meetingId,
    after: { speakerId, entityId },
    summary: `Linked ${label}`,
  })
  return moved
}
