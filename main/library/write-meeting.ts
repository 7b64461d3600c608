import { chmod, copyFile, link, open, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { MeetingMetadata, StoredLine } from '../../common/meeting.ts'
import { SUMMARY_PLACEHOLDER } from '../../common/summary/summary-placeholder.ts'
import { replaceFile, replaceFiles } from '../basics/atomic-file.ts'
import { detectAudioFormat, detectAudioFormatFromFile, detectVideoFormatFromFile } from './media-format.ts'
import { exists, readMetadata, transcriptFiles } from './meeting-folder.ts'

interface Recorded {
  audioBytes?: Uint8Array | null
  audioFile?: string
  /** Files that were written while the meeting ran, as far as there are any. */
  video: string | null
  chat: string
  notes: string
}

/**
 * Writes everything a new meeting has into its folder; "metadata.json", which makes it a meeting, comes last.
 * Returns which of the files from while it ran are needed no longer once the meeting is in its list.
 */
export async function writeMeeting(
  folder: string,
  metadata: MeetingMetadata,
  lines: readonly StoredLine[],
  { audioBytes, audioFile, video, chat, notes }: Recorded,
): Promise<string[]> {
  const sound = audioBytes
    ? [[join(folder, `audio.${detectAudioFormat(audioBytes)}`), audioBytes] as const]
    : []
  await replaceFiles([
    ...sound,
    ...transcriptFiles(folder, metadata, lines),
    [join(folder, 'summary.md'), SUMMARY_PLACEHOLDER],
  ])
  if (audioFile) await copyAudio(audioFile, folder)
  const placed: string[] = []
  const place = async (source: string, name: string) => {
    await placeFile(source, join(folder, name))
    placed.push(source)
  }
  if (video) await place(video, `screen.${await detectVideoFormatFromFile(video)}`)
  // most meetings have neither, and neither is worth losing the meeting for
  await place(chat, 'chat.json').catch(() => {})
  if (await exists(join(folder, 'notes.json'))) placed.push(notes)
  else await place(notes, 'notes.json').catch(() => {})
  // a meeting saved again keeps the one key that opens what was uploaded of it
  const content_key = metadata.content_key ?? (await readMetadata(folder))?.content_key
  const stored = content_key ? { ...metadata, content_key } : metadata
  await replaceFile(join(folder, 'metadata.json'), stored)
  return placed
}

/** A real copy: the file stays the user's, who may change it later. */
async function copyAudio(source: string, folder: string): Promise<void> {
  const target = join(folder, `audio.${await detectAudioFormatFromFile(source)}`)
  // the original may be read-only
  await placeFile(source, target, (from, to) => copyFile(from, to).then(() => chmod(to, 0o600)))
}

/** Gives the file a second name, because a long video is too big to copy where that can be helped. */
function linkOrCopy(source: string, target: string): Promise<void> {
  return link(source, target).catch(() => copyFile(source, target))
}

/** `target` is replaced only when the whole file is on the disk. */
export async function placeFile(source: string, target: string, place = linkOrCopy): Promise<void> {
  const temporary = `${target}.part`
  try {
    await rm(temporary, { force: true })
    await place(source, temporary)
    const file = await open(temporary, 'r+')
    await file.sync().finally(() => file.close())
    await rename(temporary, target)
  } finally {
    // after a failure, and when both were one file already
    await rm(temporary, { force: true }).catch(() => {})
  }
}
