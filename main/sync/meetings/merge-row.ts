import { withMissingMessages } from '../../../common/chat-merge.ts'
import type {
  ChatMessage,
  MeetingData,
  MeetingMetadata,
  MeetingSpeaker,
  PartVersions,
} from '../../../common/meeting.ts'
import { haveSameWording } from '../../../common/transcript/meeting-text.ts'
import { withCorrectionsOf } from '../../../common/transcript/transcript-edit.ts'
import type { CloudMeeting } from '../../library/cloud-copies.ts'
import { detailsOf } from '../../library/edit-meeting.ts'
import { writtenSummary } from '../../library/meeting-folder.ts'
import {
  comparePart,
  EARLIER,
  type PartChanges,
  type PartOutcome,
  versionsOf,
  withChanges,
  withOneMore,
} from './part-versions.ts'

interface LocalMeeting extends Pick<MeetingData, 'utterances' | 'summary' | 'notes'> {
  metadata: Partial<MeetingMetadata>
  chat: ChatMessage[]
  /** What was changed here since the last push. */
  changes?: PartChanges
}

/**
 * Takes a row in without losing what was changed here: each part of the meeting goes its own way. Of two transcripts
 * that were both changed, the loser is set aside, and lines that were corrected only there are taken over. `isAhead` when the result has something that the row lacks.
 */
export function mergeRow(local: LocalMeeting, row: CloudMeeting): { merged: CloudMeeting; isAhead: boolean } {
  const { metadata, changes = {} } = local
  const { ours, theirs } = versionsToCompare(local, row)
  const versions: PartVersions = {}
  let isAhead = false
  const compare = (part: string, isDifferent = false): PartOutcome => {
    const isSent = changes[part] === undefined && changes['*'] === undefined
    let outcome = comparePart(versionsOf(ours, part), versionsOf(theirs, part), isSent)
    // another program changed the file here, which nobody noted
    if (isDifferent && outcome.winner === 'same' && outcome.versions.length)
      outcome = { ...outcome, winner: 'local', versions: withOneMore(outcome.versions) }
    versions[part] = outcome.versions
    isAhead ||= outcome.winner === 'local'
    return outcome
  }
  const isOurs = (part: string) => compare(part).winner === 'local'

  compare('*')
  const merged = withoutTranslations(row)
  if (isOurs('title')) {
    merged.title = metadata.title
    merged.title_source = metadata.title_source === 'user' ? 'user' : undefined
  }
  if (isOurs('details')) Object.assign(merged, detailsOf(metadata))

  const [ownSpeakers, rowSpeakers] = [metadata.speakers ?? [], row.speakers ?? []]
  const own = { speakers: ownSpeakers, utterances: local.utterances }
  const others = { speakers: rowSpeakers, utterances: row.utterances ?? [] }
  const areSame = haveSameWording(own.utterances, others.utterances)
  const lines = compare('lines', !areSame && own.utterances.length > 0)
  if (lines.winner === 'local' || areSame) merged.utterances = own.utterances
  if (lines.isConflict && !areSame) {
    const [kept, beaten] = lines.winner === 'local' ? [own, others] : [others, own]
    if (beaten.utterances.length) merged.replaced_transcript = beaten
    const labelIn = ({ speakers }: typeof own, id: number) => speakers.find(each => each.id === id)?.label
    const isSameSpeaker = (id: number) => labelIn(kept, id) === labelIn(beaten, id)
    const united = withCorrectionsOf(beaten.utterances, kept.utterances, isSameSpeaker)
    if (united !== kept.utterances) {
      merged.utterances = united
      versions.lines = withOneMore(lines.versions)
      isAhead = true
    }
  }
  const areVoicesOurs = isOurs('voices')
  merged.speakers = (lines.winner === 'local' ? ownSpeakers : rowSpeakers).map(({ id }): MeetingSpeaker => {
    const [own, other] = [ownSpeakers, rowSpeakers].map(speakers => speakers.find(each => each.id === id))
    const named = (isOurs(`speaker:${id}`) ? own : other) ?? own ?? other
    const heard = (areVoicesOurs ? own : other) ?? named
    return { ...heard, id, label: named?.label ?? '', entityId: named?.entityId }
  })

  // what the row leaves out stays in the folder
  const written = writtenSummary(local.summary)
  const isRewritten = Boolean(written && row.summary) && written !== row.summary
  if (compare('summary', isRewritten).winner === 'local' && written) merged.summary = null
  if (isOurs('notes') && local.notes) merged.notes = null
  const chat = compare('chat')
  const [kept, other] = chat.winner === 'local' ? [local.chat, row.chat ?? []] : [row.chat ?? [], local.chat]
  merged.chat = chat.isConflict ? withMissingMessages(kept, other) : kept
  // a version of its own, or one that was made on either half would count as later than the whole
  if (merged.chat.length > kept.length) versions.chat = withOneMore(chat.versions)
  // the link that was made here has its own file
  if (isOurs('share')) merged.share_id = null
  isAhead ||= chat.isConflict && merged.chat.length > (row.chat?.length ?? 0)
  merged.part_versions = versions
  return { merged, isAhead }
}

/** A meeting from before its parts had versions is as old as its last push. */
export function localVersions({ part_versions, synced_at }: Partial<MeetingMetadata>): PartVersions {
  const syncedAt = Date.parse(synced_at ?? '')
  return part_versions ?? { '*': syncedAt ? [syncedAt, EARLIER] : [] }
}

function versionsToCompare({ metadata, changes = {} }: LocalMeeting, row: CloudMeeting) {
  const ours = withChanges(localVersions(metadata), changes)
  if (row.part_versions) return { ours, theirs: row.part_versions }
  // An older build wrote it. It may have changed any part, but most likely not the very one that was changed here.
  const at = Date.parse(row.updated_at ?? '') || 0
  if (at < (Date.parse(metadata.synced_at ?? '') || 0)) return { ours, theirs: { '*': [EARLIER] } }
  for (const [part, time] of Object.entries(changes))
    if (part !== '*') ours[part] = [Math.max(time, at + 1), at]
  return { ours, theirs: { '*': [at, EARLIER] } }
}

export function withoutTranslations(row: CloudMeeting): CloudMeeting {
  const lines = Array.isArray(row.utterances) ? row.utterances : []
  return { ...row, utterances: lines.map(({ translation: _, ...line }) => line) }
}
