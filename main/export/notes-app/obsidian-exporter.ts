import { readdir, readFile, realpath, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { NeedyMeeting, ObsidianStatus, ObsidianSyncAllResult } from '../../../bridge/obsidian.ts'
import { localDay } from '../../../common/clock.ts'
import type { MeetingData } from '../../../common/meeting.ts'
import type { Dialogs } from '../../../platform/dialogs.ts'
import { type AccountScope, throwIfAccountChanged } from '../../basics/account-scope.ts'
import { replaceFile } from '../../basics/atomic-file.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import { exists, readMetadata } from '../../library/meeting-folder.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import type { SettingsStore } from '../../settings/settings-store.ts'
import { mainText } from '../../texts/main-text.ts'
import { titleInFileName } from '../file-names.ts'
import { type AttendeeInfo, inferAttendees, isExportEligible, type Owner } from './attendees.ts'
import { ExportRecord, hashOf } from './export-record.ts'
import { durationText, meetingIdOf, renderObsidianNote, titleOf } from './meeting-note.ts'
import { addPersonMeetingLink } from './person-note.ts'

const DEFAULT_MIN_SECONDS = 180

export interface ObsidianDeps {
  userData: string
  settings: Pick<SettingsStore, 'get' | 'set'>
  recordings: Pick<RecordingService, 'getMeetingData' | 'getMeetingsList'>
  dialogs: Pick<Dialogs, 'chooseFolder'>
  account: () => AccountScope
  owner: () => Promise<Owner>
}

type ObsidianSyncResult = Pick<AttendeeInfo, 'attendees' | 'needsSpeakers'> &
  ({ synced: true; notePath: string } | { synced: false; reason: SkipReason })
type SkipReason = 'not connected' | 'not found' | 'not eligible'

/**
 * Writes meetings as notes into a folder of the notes app, and links them from a note for each attendee. It goes
 * one way only, and never replaces what the user wrote. Only a note that nobody has edited follows its meeting to
 * another automatic title.
 */
export class ObsidianExporter {
  readonly #deps: ObsidianDeps
  /** Two meetings may share a person note. */
  readonly #lock = new KeyedLock()

  constructor(deps: ObsidianDeps) {
    this.#deps = deps
  }

  vaultPath(): string {
    return this.#deps.settings.get('obsidianVaultPath') || ''
  }

  async isConnected(): Promise<boolean> {
    return this.vaultPath() !== '' && exists(this.vaultPath())
  }

  autoSyncEnabled(): boolean {
    return this.#deps.settings.get('obsidianAutoSync') !== false
  }

  minSeconds(): number {
    return this.#deps.settings.get('obsidianMinSeconds') || DEFAULT_MIN_SECONDS
  }

  async connect(): Promise<string | null> {
    const folder = await this.#deps.dialogs.chooseFolder(mainText('dialog.chooseObsidianVault'))
    if (folder) await this.#deps.settings.set('obsidianVaultPath', folder)
    return folder
  }

  disconnect(): Promise<void> {
    return this.#deps.settings.set('obsidianVaultPath', '')
  }

  syncMeeting(meetingId: string): Promise<ObsidianSyncResult> {
    const skipped = (reason: SkipReason) => ({
      synced: false as const,
      attendees: [],
      needsSpeakers: false,
      reason,
    })
    return this.#lock.run('vault', async () => {
      const vault = this.vaultPath()
      if (!(await this.isConnected())) return skipped('not connected')
      const data = await this.#deps.recordings.getMeetingData(meetingId)
      if (!data) return skipped('not found')
      if (!isExportEligible(data.metadata, this.minSeconds())) return skipped('not eligible')
      const people = inferAttendees(
        data.metadata.speakers,
        data.metadata.title ?? '',
        await this.#deps.owner(),
      )
      const notePath = await writeNotes(vault, this.#deps.userData, data, people)
      return { synced: true, attendees: people.attendees, needsSpeakers: people.needsSpeakers, notePath }
    })
  }

  async syncAll(): Promise<ObsidianSyncAllResult> {
    const scope = this.#deps.account()
    if (!(await this.isConnected())) throw new Error(mainText('obsidian.vaultMissing'))
    const all: ObsidianSyncAllResult = { synced: 0, skipped: 0, people: [], needsSpeakers: [] }
    for (const row of await this.#deps.recordings.getMeetingsList()) {
      throwIfAccountChanged(scope)
      const result = isExportEligible(row, this.minSeconds()) ? await this.syncMeeting(row.id) : null
      all[result?.synced ? 'synced' : 'skipped'] += 1
      all.people.push(...(result?.attendees ?? []))
      if (result?.needsSpeakers) all.needsSpeakers.push({ id: row.id, title: row.title })
    }
    await this.#deps.settings.set('obsidianLastSync', new Date().toISOString())
    return { ...all, people: [...new Set(all.people)] }
  }

  async getNeedsSpeakers(): Promise<NeedyMeeting[]> {
    const owner = await this.#deps.owner()
    const needy: NeedyMeeting[] = []
    for (const row of await this.#deps.recordings.getMeetingsList()) {
      const metadata = isExportEligible(row, this.minSeconds()) && (await readMetadata(row.folder_path))
      if (metadata && inferAttendees(metadata.speakers, metadata.title || row.title, owner).needsSpeakers)
        needy.push({ id: row.id, title: row.title })
    }
    return needy
  }

  async getStatus(): Promise<ObsidianStatus> {
    const connected = await this.isConnected()
    return {
      connected,
      vaultPath: this.vaultPath(),
      autoSync: this.autoSyncEnabled(),
      minSeconds: this.minSeconds(),
      lastSync: this.#deps.settings.get('obsidianLastSync') ?? null,
      needsSpeakers: connected ? await this.getNeedsSpeakers() : [],
    }
  }

  idle(): Promise<unknown> {
    return this.#lock.idle()
  }
}

/** Returns the path of the meeting's note. */
async function writeNotes(
  vault: string,
  userData: string,
  data: MeetingData,
  people: AttendeeInfo,
): Promise<string> {
  const { meeting_id, date, duration_seconds, title_source } = data.metadata
  const title = data.metadata.title || 'Untitled'
  const note = renderObsidianNote(data, people)
  const { base, path } = await writeMeetingNote(vault, userData, data, note)
  const link = linkTo(base, title)
  // by which the note is found again once its automatic title has changed
  const name = new ExportRecord(userData, meeting_id)
  // before links took their characters away, names had them
  const earlier = [unlinkableName(data), title_source === 'user' ? null : await name.read()]
  for (const old of new Set(earlier))
    if (old && old !== base) await replaceOutdatedNote(vault, userData, meeting_id, old, { base, link })
  await name.save(base)

  const meta = `${localDay(date)} · ${durationText(duration_seconds)}`
  for (const name of people.attendees) {
    const personPath = join(vault, 'People', `${titleInFileName(name, '') || 'Unknown'}.md`)
    const before = await readNote(personPath)
    await writeIfChanged(personPath, before, addPersonMeetingLink(before, name, link, meta))
  }
  return path
}

const unlinkableName = ({ metadata }: MeetingData) =>
  `${localDay(metadata.date)} ${titleInFileName(metadata.title ?? '', ' ') || 'Untitled'}`

/** "#" and "^" lead to a place in a note, and brackets end a link. */
const noteName = (data: MeetingData) =>
  unlinkableName(data)
    .replace(/[#^[\]]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()

const linkTo = (base: string, title: string) =>
  `[[${base}|${title
    .replace(/[\r\n|]+/g, ' ')
    .replaceAll('[', '(')
    .replaceAll(']', ')')}]]`

/**
 * What the export last wrote into a note: that tells an outdated one from one that the user edited. When the record is
 * lost, the note counts as edited.
 */
const hashRecord = (userData: string, meetingId: string, noteName: string) =>
  new ExportRecord(userData, `${meetingId}/${noteName}`)

/** Removes the note under its old name, unless the user edited it, and leads the links of people to the new one. */
async function replaceOutdatedNote(
  vault: string,
  userData: string,
  meetingId: string,
  old: string,
  { base, link }: { base: string; link: string },
): Promise<void> {
  const path = join(vault, 'Meetings', `${old}.md`)
  const text = await readNote(path)
  if (text === null || (await hashRecord(userData, meetingId, old).read()) !== hashOf(text)) return
  const title = titleOf(text)
  const links = [linkTo(old, title), `[[${old}|${title}]]`]
  const people = join(vault, 'People')
  for (const file of await readdir(people).catch(() => [])) {
    if (!file.endsWith('.md')) continue
    const before = await readNote(join(people, file))
    if (!before?.includes(`[[${old}|`)) continue
    const after = links.reduce((text, outdated) => text.replaceAll(outdated, () => link), before)
    // a link that the user wrote keeps its words
    await writeIfChanged(
      join(people, file),
      before,
      after.replaceAll(`[[${old}|`, () => `[[${base}|`),
    )
  }
  await rm(path)
}

/**
 * Replaces the meeting's note only while it is as the export left it. A name that is taken, by another meeting's
 * note, one of the user's or one that the user edited, is left alone, and the note gets a number.
 */
async function writeMeetingNote(vault: string, userData: string, data: MeetingData, note: string) {
  const { metadata } = data
  const wanted = noteName(data)
  for (let n = 1; ; n++) {
    const base = n === 1 ? wanted : `${wanted} (${n})`
    const path = join(vault, 'Meetings', `${base}.md`)
    const record = hashRecord(userData, metadata.meeting_id, base)
    const written = await record.read()
    const existing = await readNote(path)
    if (existing === null || existing === note || written === hashOf(existing)) {
      await writeIfChanged(path, existing, note)
      await record.save(hashOf(note))
      return { base, path }
    }
    // edited, and the meeting has nothing new to add
    if (meetingIdOf(existing) === metadata.meeting_id && written === hashOf(note)) return { base, path }
  }
}

/** A note that can't be read must not count as missing: it would be replaced. */
function readNote(path: string): Promise<string | null> {
  return readFile(path, 'utf8').catch(error => (error.code === 'ENOENT' ? null : Promise.reject(error)))
}

/** Every start exports everything again, and vaults are often synced by their modification times. */
async function writeIfChanged(path: string, before: string | null, text: string): Promise<void> {
  if (text === before) return
  if (before === null) return replaceFile(path, text)
  // a link stays a link, and a private note private
  await replaceFile(await realpath(path), text, { mode: (await stat(path)).mode & 0o777 })
}
