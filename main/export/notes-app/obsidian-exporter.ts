import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import type { NeedyMeeting, ObsidianStatus, ObsidianSyncAllResult } from '../../../bridge/obsidian.ts'
import { localDay } from '../../../common/clock.ts'
import type { MeetingData } from '../../../common/meeting.ts'
import { lacksFinalNotes } from '../../../common/meeting-notes/final-notes.ts'
import { escapeRegExp } from '../../../common/values.ts'
import type { Dialogs } from '../../../platform/dialogs.ts'
import { type AccountScope, throwIfAccountChanged } from '../../basics/account-scope.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import { exists, readMetadata, writtenSummary } from '../../library/meeting-folder.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import type { SettingsStore } from '../../settings/settings-store.ts'
import { mainText } from '../../texts/main-text.ts'
import { titleInFileName } from '../file-names.ts'
import { type AttendeeInfo, inferAttendees, isExportEligible, type Owner } from './attendees.ts'
import { durationText, noteTitle, renderObsidianNote } from './meeting-note.ts'
import { addPersonMeetingLink } from './person-note.ts'
import {
  earlierHash,
  forEachNote,
  hashOf,
  meetingNotesIn,
  readNote,
  readWritten,
  saveWritten,
  type WrittenNote,
  writeIfChanged,
} from './written-notes.ts'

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
type SkipReason = 'not connected' | 'not found' | 'not eligible' | 'not written' | 'left to the user'

/**
 * Writes meetings as notes into a folder of the notes app, and links them from a note for each attendee. It goes
 * one way only. A note follows its meeting until the user edits, moves or removes it: from then on it is the user's.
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

  /** After a change of the meeting. Its first note waits until the summary and the notes are written. */
  syncMeeting(meetingId: string): Promise<ObsidianSyncResult> {
    return this.#export(meetingId)
  }

  #export(
    meetingId: string,
    findNotes?: (vault: string) => Promise<Map<string, string>>,
    bringsBack = false,
  ): Promise<ObsidianSyncResult> {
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
      if (!findNotes && !isWritten(data) && !(await readWritten(vault, meetingId)))
        return skipped('not written')
      const find = () => (findNotes ?? meetingNotesIn)(vault)
      const notePath = await writeNotes(vault, this.#deps.userData, data, people, find, bringsBack)
      if (!notePath) return skipped('left to the user')
      return { synced: true, attendees: people.attendees, needsSpeakers: people.needsSpeakers, notePath }
    })
  }

  /** `bringsBack` notes that the user removed, too: they are asked for again. */
  async syncAll({ bringsBack = false } = {}): Promise<ObsidianSyncAllResult> {
    const scope = this.#deps.account()
    if (!(await this.isConnected())) throw new Error(mainText('obsidian.vaultMissing'))
    let notes: Promise<Map<string, string>> | undefined
    const findNotes = (vault: string) => {
      notes ??= meetingNotesIn(vault)
      return notes
    }
    const all: ObsidianSyncAllResult = { synced: 0, skipped: 0, people: [], needsSpeakers: [] }
    for (const row of await this.#deps.recordings.getMeetingsList()) {
      throwIfAccountChanged(scope)
      const result = isExportEligible(row, this.minSeconds())
        ? await this.#export(row.id, findNotes, bringsBack)
        : null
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

/** While texts are still being written, an early edit of the note would shut them out. */
function isWritten({ summary, notes, utterances }: MeetingData): boolean {
  return Boolean(writtenSummary(summary)) && !lacksFinalNotes(notes, utterances)
}

/**
 * Writes the meeting's note, or brings it up to date, and links it from those of its attendees. One that the user
 * edited, moved or removed is left alone. Returns the note's path if it is up to date.
 */
async function writeNotes(
  vault: string,
  userData: string,
  data: MeetingData,
  people: AttendeeInfo,
  findNotes: () => Promise<Map<string, string>>,
  bringsBack: boolean,
): Promise<string | null> {
  const { meeting_id, date, duration_seconds } = data.metadata
  const title = noteTitle(data.metadata.title)
  const pathOf = (name: string) => join(vault, 'Meetings', `${name}.md`)
  let written = await readWritten(vault, meeting_id)
  const isMissing = bringsBack && written && !(await exists(pathOf(written.name)))
  // one that was moved has another place
  if (isMissing && !(await findNotes()).has(meeting_id)) written = null
  const name = written?.name ?? (await findNotes()).get(meeting_id)
  const start = { day: localDay(date), time: new Date(date).toTimeString().slice(0, 5) }
  written ??= { name: name ?? '', title, ...start, hash: '', people: name ? people.attendees : [] }
  if (name && !written.hash) written.hash = await earlierHash(userData, meeting_id, name)

  const isNew = name === undefined
  const existing = isNew ? null : await readNote(pathOf(name))
  const text = renderObsidianNote(data, people, written)
  const isOurs = isNew || existing === text || (existing !== null && hashOf(existing) === written.hash)
  if (isOurs) {
    const now = { ...written, name: await freeName(pathOf, written, title), title, hash: hashOf(text) }
    if (!isNew && now.name !== name) await rename(pathOf(name), pathOf(now.name))
    if (!isNew && linkTo(now) !== linkTo(written)) await followRenamed(vault, written, now)
    await writeIfChanged(pathOf(now.name), existing, text)
    written = now
  }
  if (isNew || existing !== null) {
    const link = linkTo(written)
    const meta = `${written.day} · ${durationText(duration_seconds)}`
    const linked = written.people
    for (const person of people.attendees.filter(person => !linked.includes(person))) {
      const path = join(vault, 'People', `${titleInFileName(person, '') || 'Unknown'}.md`)
      const before = await readNote(path)
      await writeIfChanged(path, before, addPersonMeetingLink(before, person, link, meta))
    }
    written = { ...written, people: [...new Set([...linked, ...people.attendees])] }
  }
  await saveWritten(vault, meeting_id, written)
  return isOurs ? pathOf(written.name) : null
}

/** Another meeting's note or one of the user's may have the name that the title gives. */
async function freeName(
  pathOf: (name: string) => string,
  { name, day }: WrittenNote,
  title: string,
): Promise<string> {
  // "#" and "^" lead to a place in a note, and brackets end a link
  const safe = titleInFileName(title.replace(/[#^[\]]/g, ' '), ' ') || noteTitle('')
  const wanted = `${day} ${safe}`
  if (new RegExp(`^${escapeRegExp(wanted)}(?: \\(\\d+\\))?$`, 'i').test(name)) return name
  for (let n = 1; ; n++) {
    const free = n === 1 ? wanted : `${wanted} (${n})`
    if (!(await exists(pathOf(free)))) return free
  }
}

const linkTo = ({ name, title }: WrittenNote) =>
  `[[${name}|${title
    .replace(/[\r\n|]+/g, ' ')
    .replaceAll('[', '(')
    .replaceAll(']', ')')}]]`

/** Leads all links to the new name, as the notes app does when its user renames a note. */
async function followRenamed(vault: string, before: WrittenNote, now: WrittenNote): Promise<void> {
  const target = new RegExp(`(\\[\\[(?:[^[\\]|#\\n]*/)?)${escapeRegExp(before.name)}(?=[\\]|#])`, 'g')
  await forEachNote(vault, async (path, text) => {
    if (!text.includes(before.name)) return
    // a link that the user wrote keeps its words
    const linked = text
      .replaceAll(linkTo(before), () => linkTo(now))
      .replace(target, (_, opening) => opening + now.name)
    await writeIfChanged(path, text, linked)
  })
}
