import { readFile, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import type {
  MeetingData,
  MeetingMetadata,
  MeetingSpeaker,
  StoredLine,
  TranscriptFile,
} from '../../common/meeting.ts'
import { namedParticipants } from '../../common/speakers/speaker-labels.ts'
import { haveSameWording } from '../../common/transcript/meeting-text.ts'
import { editTranscript, type TranscriptEdit } from '../../common/transcript/transcript-edit.ts'
import { generatePlainTextTranscript } from '../../common/transcript/transcript-text.ts'
import { isRecord, jsonEqual } from '../../common/values.ts'
import { type Replacement, readJson } from '../basics/atomic-file.ts'
import { CodedError } from '../basics/requests.ts'
import { mainText } from '../texts/main-text.ts'
import { indexEntry, readRecord, realDurationForMobile, transcriptFiles } from './meeting-folder.ts'
import type { Edit } from './meeting-register.ts'

/** The files of one change get their times within this, also on a slow disk. */
const WRITTEN_WITHIN_MS = 10_000

/** What becomes of a meeting's files with an edit. Nothing is written here. */

export async function editedMetadata(
  folder: string,
  edit: (metadata: MeetingMetadata) => MeetingMetadata,
): Promise<Replacement> {
  return metadataFile(folder, edit(await readForEdit<MeetingMetadata>(folder, 'metadata.json')))
}

/** The subtitles keep their labels until the transcript is replaced. */
export async function renamedSpeaker(
  folder: string,
  speakerId: number,
  label: string,
  entityId: string | null | undefined,
): Promise<Edit> {
  const rename = (speakers: MeetingSpeaker[]) =>
    speakers.map(speaker => {
      if (speaker.id !== speakerId) return speaker
      // another name may be another person's
      const { entityId: _linked, ...others } = speaker
      return entityId ? { ...others, label, entityId } : { ...others, label }
    })
  const metadata = await readForEdit<MeetingMetadata>(folder, 'metadata.json')
  const transcript = await readForEdit<TranscriptFile>(folder, 'transcript.json')
  const heard = rename(transcript.speakers ?? [])
  const speakers = metadata.speakers ? rename(metadata.speakers) : heard
  return {
    files: [
      [join(folder, 'transcript.json'), { ...transcript, speakers: heard }],
      [join(folder, 'transcript.txt'), generatePlainTextTranscript(transcript.utterances ?? [], speakers)],
      metadataFile(folder, { ...metadata, speakers }),
    ],
    row: { participants: namedParticipants(speakers) },
    changed: { parts: [`speaker:${speakerId}`] },
  }
}

export async function correctedTranscript(folder: string, edit: TranscriptEdit): Promise<Edit> {
  const transcript = await readForEdit<TranscriptFile>(folder, 'transcript.json')
  const { speakers = transcript.speakers ?? [] } = await readForEdit<MeetingMetadata>(folder, 'metadata.json')
  const corrected = editTranscript(transcript.utterances ?? [], speakers, edit)
  if (corrected === undefined) throw new CodedError('unexpected', 'the corrected line is gone')
  return corrected ? replacedTranscript(folder, corrected, {}) : { files: [] }
}

export async function replacedTranscript(
  folder: string,
  given: { lines: readonly StoredLine[]; speakers: MeetingSpeaker[] },
  patch: Partial<MeetingMetadata>,
  read?: MeetingData | null,
): Promise<Edit> {
  const before = await readForEdit<MeetingMetadata>(folder, 'metadata.json')
  const isEmpty = given.lines.length === 0
  const other = read || isEmpty ? await readRecord<TranscriptFile>(join(folder, 'transcript.json')) : null
  const others = other?.utterances ?? []
  const isReplaced = read && others.length > 0 && !haveSameWording(others, read.utterances)
  // who changed no line, but for instance counts the attempts at an empty transcript, must not beat who did
  const isUntouched = isEmpty || (isReplaced && haveSameWording(given.lines, read.utterances))
  const lines = isUntouched ? others : given.lines
  const speakers =
    isUntouched && others.length > 0
      ? (before.speakers ?? [])
      : withLatestNames(given.speakers, read?.metadata.speakers, before.speakers)
  const metadata = { ...before, ...patch, speakers }
  const isMobile = metadata.source === 'mobile'
  metadata.duration_seconds = realDurationForMobile(isMobile, metadata.duration_seconds, lines)
  const { speaker_count, duration_seconds, participants } = indexEntry(metadata, folder)
  const parts = [...(isUntouched ? [] : ['lines']), ...changedParts(before, metadata)]
  return {
    files: [
      ...(other && isReplaced && !isUntouched ? [transcriptSetAside(folder, other)] : []),
      ...transcriptFiles(folder, metadata, lines),
      metadataFile(folder, metadata),
    ],
    row: { speaker_count, duration_seconds, participants },
    isLocalOnly: parts.length === 0,
    changed: { parts },
  }
}

/** Whom the writer left as they were keeps the name and the contact that the speaker has by now. */
function withLatestNames(
  given: MeetingSpeaker[],
  read: MeetingSpeaker[] = [],
  stored: MeetingSpeaker[] = [],
): MeetingSpeaker[] {
  return given.map(speaker => {
    const [known, latest] = [read, stored].map(speakers => speakers.find(({ id }) => id === speaker.id))
    if (!known || !latest) return speaker
    const named = known.label === speaker.label && known.entityId === speaker.entityId ? latest : speaker
    const heard = jsonEqual(known.embedding, speaker.embedding) ? latest : speaker
    return { ...heard, label: named.label, entityId: named.entityId }
  })
}

/** The copy of a transcript that another one replaces. */
export function transcriptSetAside(
  folder: string,
  transcript: Pick<TranscriptFile, 'meeting_id' | 'speakers' | 'utterances'>,
): Replacement {
  return [join(folder, setAsideName('.json')), transcript]
}

const setAsideName = (ending: string) =>
  `transcript.replaced-${new Date().toISOString().replace(/[:.]/g, '-')}${ending}`

/**
 * Copies of the texts among `files` that were changed by another program: this one writes them together with the
 * transcript that they are made from.
 */
export async function changedElsewhere(
  folder: string,
  files: readonly Replacement[],
): Promise<Replacement[]> {
  const changedAt = async (path: string) => (await stat(path).catch(() => null))?.mtimeMs ?? 0
  const copies: Replacement[] = []
  for (const name of ['transcript.txt', 'transcript.srt']) {
    const path = join(folder, name)
    if (!files.some(([replaced]) => replaced === path)) continue
    const isLater =
      (await changedAt(path)) > (await changedAt(join(folder, 'transcript.json'))) + WRITTEN_WITHIN_MS
    if (isLater) copies.push([join(folder, setAsideName(extname(name))), await readFile(path)])
  }
  return copies
}

/** What the cloud's copy has of the metadata besides title and speakers: one part, pushed when any of it changes. */
export function detailsOf(metadata: Partial<MeetingMetadata>) {
  const { date, duration_seconds, languages_detected, origin, in_person, imported_from_share } = metadata
  return { date, duration_seconds, languages_detected, origin, in_person, imported_from_share }
}

/** Which parts of the cloud's copy an edit of the metadata touched. */
function changedParts(before: MeetingMetadata, after: MeetingMetadata): string[] {
  const isChanged = (field: keyof MeetingMetadata) => !jsonEqual(before[field], after[field])
  const parts: string[] = []
  if (isChanged('title')) parts.push('title')
  if (!jsonEqual(detailsOf(before), detailsOf(after))) parts.push('details')
  const nameOf = ({ speakers }: MeetingMetadata, id: number) => {
    const speaker = speakers?.find(each => each.id === id)
    return speaker && [speaker.label, speaker.entityId]
  }
  const ids = new Set([before, after].flatMap(({ speakers = [] }) => speakers.map(({ id }) => id)))
  for (const id of ids) if (!jsonEqual(nameOf(before, id), nameOf(after, id))) parts.push(`speaker:${id}`)
  // such as a voice that was recognised
  if (isChanged('speakers') && !parts.some(part => part.startsWith('speaker:'))) parts.push('voices')
  return parts
}

/** A file that can't be read is never written anew from nothing. */
async function readForEdit<T extends object>(folder: string, name: string): Promise<T> {
  try {
    const value = await readJson(join(folder, name))
    if (isRecord(value)) return value as T
  } catch (error) {
    console.warn(`[RecordingService] ${name} can't be read:`, error)
  }
  throw new Error(mainText('errors.meetingNotFound'))
}

export function metadataFile(folder: string, metadata: MeetingMetadata): Replacement {
  return [join(folder, 'metadata.json'), metadata]
}
