import { join } from 'node:path'
import type { MeetingMetadata, MeetingSpeaker, StoredLine, TranscriptFile } from '../../common/meeting.ts'
import { generatePlainTextTranscript } from '../../common/transcript-text.ts'
import { isRecord, readJson, replaceFile, replaceFiles } from '../basics/atomic-file.ts'
import { jsonBytes } from '../basics/json-bytes.ts'
import { mainText } from '../texts/main-text.ts'
import { realDurationForMobile, transcriptFiles } from './meeting-folder.ts'

/** Each edit replaces all files that it touches, or none when one of them can't be read or written. */

export async function editMetadata(
  folder: string,
  edit: (metadata: MeetingMetadata) => MeetingMetadata,
): Promise<void> {
  const metadata = edit(await readForEdit<MeetingMetadata>(folder, 'metadata.json'))
  await replaceFile(join(folder, 'metadata.json'), await jsonBytes(metadata), { backup: false })
}

/** Answers the speakers as they then are. The subtitles keep their labels until the transcript is replaced. */
export async function renameSpeaker(
  folder: string,
  speakerId: number,
  label: string,
  entityId: string | null | undefined,
): Promise<MeetingSpeaker[]> {
  const rename = (speakers: MeetingSpeaker[]) =>
    speakers.map(speaker => {
      if (speaker.id !== speakerId) return speaker
      const { entityId: linked, ...others } = speaker
      const link = entityId === null ? undefined : entityId || linked
      return link ? { ...others, label, entityId: link } : { ...others, label }
    })
  const metadata = await readForEdit<MeetingMetadata>(folder, 'metadata.json')
  const transcript = await readForEdit<TranscriptFile>(folder, 'transcript.json')
  const heard = rename(transcript.speakers ?? [])
  const speakers = metadata.speakers ? rename(metadata.speakers) : heard
  await replaceFiles(
    [
      [join(folder, 'transcript.json'), () => jsonBytes({ ...transcript, speakers: heard })],
      [join(folder, 'transcript.txt'), generatePlainTextTranscript(transcript.utterances ?? [], speakers)],
      [join(folder, 'metadata.json'), () => jsonBytes({ ...metadata, speakers })],
    ],
    { backup: false },
  )
  return speakers
}

/** Answers the metadata as it then is. */
export async function replaceTranscript(
  folder: string,
  lines: readonly StoredLine[],
  speakers: MeetingSpeaker[],
  patch: Partial<MeetingMetadata>,
): Promise<MeetingMetadata> {
  const metadata = { ...(await readForEdit<MeetingMetadata>(folder, 'metadata.json')), ...patch, speakers }
  const isMobile = metadata.source === 'mobile'
  metadata.duration_seconds = realDurationForMobile(isMobile, metadata.duration_seconds, lines)
  await replaceFiles(
    [...transcriptFiles(folder, metadata, lines), [join(folder, 'metadata.json'), () => jsonBytes(metadata)]],
    { backup: false },
  )
  return metadata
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
