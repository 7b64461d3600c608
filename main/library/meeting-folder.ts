import type { Dirent } from 'node:fs'
import { access, readdir, rm, rmdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { localDay } from '../../common/clock.ts'
import type { MeetingIndexEntry, MeetingMetadata, StoredLine, TranscriptFile } from '../../common/meeting.ts'
import { UNTITLED } from '../../common/meeting-title.ts'
import { namedParticipants } from '../../common/speakers/speaker-labels.ts'
import { hasSummaryPlaceholder } from '../../common/summary/summary-placeholder.ts'
import { generatePlainTextTranscript, generateSrt } from '../../common/transcript/transcript-text.ts'
import { isRecord, isText, listOf } from '../../common/values.ts'
import { type Replacement, readJson } from '../basics/atomic-file.ts'
import { mainText } from '../texts/main-text.ts'
import { AUDIO_EXTENSIONS, VIDEO_EXTENSIONS } from './media-format.ts'

/** In the save folder. */
export const TRASH_FOLDER = 'Tavrine Trash'

/** Null while there is only the placeholder. */
export function writtenSummary(summary: string | null): string | null {
  return hasSummaryPlaceholder(summary ?? '') ? null : summary
}

/** A mobile recording's stated length may be off by this much before its lines know better. */
const MOBILE_DURATION_TOLERANCE_SECONDS = 5

/** "Tavrine_Meeting_2026-01-31_09-05", in the computer's own time. */
export function getMeetingFolderName(date: string | Date): string {
  const given = new Date(date)
  const start = Number.isNaN(given.getTime()) ? new Date() : given
  const time = start.toTimeString().slice(0, 5).replace(':', '-')
  return `Tavrine_Meeting_${localDay(start)}_${time}`
}

/** The meeting's row in its account's index. */
export function indexEntry(metadata: MeetingMetadata, folder: string): MeetingIndexEntry {
  return {
    id: metadata.meeting_id,
    title: metadata.title,
    date: metadata.date,
    duration_seconds: metadata.duration_seconds,
    languages_detected: metadata.languages_detected,
    speaker_count: metadata.speakers?.length ?? 0,
    participants: namedParticipants(metadata.speakers),
    folder_path: folder,
    origin: metadata.origin,
    created_at: metadata.created_at,
    synced_at: metadata.synced_at,
  }
}

/** What a transcript of these lines stands in: one file for programs and two for people. */
export function transcriptFiles(
  folder: string,
  { meeting_id, date, duration_seconds, languages_detected, speakers }: MeetingMetadata,
  lines: readonly StoredLine[],
): Replacement[] {
  const utterances = lines.map(storedLine)
  const file = { meeting_id, date, duration_seconds, languages_detected, speakers, utterances }
  return [
    [join(folder, 'transcript.json'), file satisfies TranscriptFile],
    [join(folder, 'transcript.txt'), generatePlainTextTranscript(lines, speakers)],
    [join(folder, 'transcript.srt'), generateSrt(lines, speakers)],
  ]
}

function storedLine(line: StoredLine): StoredLine {
  const { speaker_id, channel, text, start, end, language, confidence, words, translation } = line
  const { gapBefore, gapAfter, textEdited, speakerEdited, isStandIn } = line
  const stored = { speaker_id, channel, text, start, end, language, confidence, words, gapBefore, gapAfter }
  return {
    ...stored,
    ...(textEdited && { textEdited }),
    ...(speakerEdited && { speakerEdited }),
    ...(isStandIn && { isStandIn }),
    ...(translation && { translation }),
  }
}

/** A recording from a phone states its length before the upload ends; its last line knows better. */
export function realDurationForMobile(
  isMobile: boolean,
  durationSeconds: number,
  lines: readonly StoredLine[],
): number {
  if (!isMobile) return durationSeconds
  const end = lines.reduce((latest, line) => Math.max(latest, line.end || 0), 0)
  const isOff = Math.abs(end - durationSeconds) > MOBILE_DURATION_TOLERANCE_SECONDS
  return end > 0 && isOff ? Math.round(end) : durationSeconds
}

export function findAudioFile(folder: string): Promise<string | null> {
  return firstFile(AUDIO_EXTENSIONS.map(extension => join(folder, `audio.${extension}`)))
}

export function findVideoFile(folder: string): Promise<string | null> {
  return firstFile(VIDEO_EXTENSIONS.map(extension => join(folder, `screen.${extension}`)))
}

async function firstFile(paths: string[]): Promise<string | null> {
  for (const path of paths) if (await exists(path)) return path
  return null
}

export function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  )
}

/**
 * Whether a folder was removed. With nothing else around it, its disk may just not be connected: that leaves no
 * folder above it, or an empty one.
 */
export async function isGone(folder: string): Promise<boolean> {
  if (await exists(folder)) return false
  return (await readdir(dirname(folder)).catch(() => [])).length > 0
}

export function diskAway(folder: string): Error {
  return new Error(mainText('errors.diskAway', { folder }))
}

/** Fails while the disk with a meeting's folder isn't connected. */
export async function checkConnected(folder: string): Promise<void> {
  if (!(await exists(dirname(folder)))) throw diskAway(dirname(folder))
}

/** A record from one of a meeting's files; null when it is missing, damaged or out of reach. */
export async function readRecord<T extends object>(path: string): Promise<T | null> {
  try {
    const value = await readJson(path)
    return isRecord(value) ? (value as T) : null
  } catch {
    return null
  }
}

export async function readMetadata(folder: string): Promise<MeetingMetadata | null> {
  const metadata = await readRecord<MeetingMetadata>(join(folder, 'metadata.json'))
  const speakers = listOf(metadata?.speakers).filter(each => typeof each?.label === 'string')
  return metadata && { ...readable(metadata), speakers }
}

/** A copied folder may hold anything, and no page opens while the list has a title that is no text. */
export function readable<T extends Pick<MeetingMetadata, 'title' | 'languages_detected'>>(record: T): T {
  const title = /string|number/.test(typeof record.title) ? String(record.title) : UNTITLED
  return { ...record, title, languages_detected: listOf(record.languages_detected).filter(isText) }
}

/** The nth copy of a transcript that was corrected or replaced. */
export function transcriptCopyName(n: number): string {
  return `transcript.pre-reprocess${n === 1 ? '' : `-${n}`}.json`
}
const LATER_COPY = /^transcript\.pre-reprocess-\d+\.json$/

/** What the application writes into a meeting's folder, also when it sets that aside or a crash came in between. */
const OWN_FILE = new RegExp(
  `^\\.?(${[
    '(metadata|chat|notes|share)\\.json',
    'summary\\.md',
    'transcript(\\.pre-reprocess(-\\d+)?|\\.replaced-[\\dTZ-]+)?\\.(json|txt|srt)',
    `audio\\.(${AUDIO_EXTENSIONS.join('|')}|opus|dl)`,
    `screen\\.(${VIDEO_EXTENSIONS.join('|')}|dl)`,
  ].join('|')})(\\.corrupt-\\d+|\\.part|\\.[\\da-f]{12}-\\d+\\.tmp)?$`,
)
/** File managers put these into any folder that the user looks at. */
const UNSEEN_FILE = /^(\.DS_Store|Thumbs\.db|desktop\.ini|\._.*)$/i

/** Deletes what the application wrote. A folder to which the user added something stays, with that. */
export async function removeMeetingFiles(folder: string): Promise<void> {
  if (!(await exists(folder))) return
  const entries = await readdir(folder, { withFileTypes: true })
  const filesNamed = (names: RegExp) => entries.filter(each => !each.isDirectory() && names.test(each.name))
  const own = filesNamed(OWN_FILE)
  const isAll = own.length + filesNamed(UNSEEN_FILE).length === entries.length
  for (const { name } of isAll ? entries : own) await rm(join(folder, name), { force: true })
  if (isAll) await rmdir(folder)
}

/** The copies in a folder that holds nothing else: earlier versions left the later ones of a deleted meeting. */
export async function leftCopies(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const seen = entries.filter(entry => entry.isDirectory() || !UNSEEN_FILE.test(entry.name))
  const isCopy = (entry: Dirent) => entry.isFile() && LATER_COPY.test(entry.name)
  return seen.every(isCopy) ? seen.map(({ name }) => join(folder, name)) : []
}

/** Leaves whatever has come into the folder meanwhile. */
export async function removeLeftCopies(folder: string, copies: readonly string[]): Promise<void> {
  for (const copy of copies) await rm(copy, { force: true })
  const others = await readdir(folder)
  if (!others.every(name => UNSEEN_FILE.test(name))) return
  for (const name of others) await rm(join(folder, name), { force: true })
  await rmdir(folder)
}

export function isMediaFileName(path: string): boolean {
  const named = (name: string, extensions: readonly string[]) => extensions.map(ending => `${name}.${ending}`)
  return [...named('audio', AUDIO_EXTENSIONS), ...named('screen', VIDEO_EXTENSIONS)].includes(
    basename(path).toLowerCase(),
  )
}
