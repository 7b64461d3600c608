import { mkdir, readFile, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { withNewMessages } from '../../common/chat-merge.ts'
import type {
  ChatMessage,
  MeetingChatFile,
  MeetingData,
  MeetingEvent,
  MeetingIndexEntry,
  MeetingMetadata,
  MeetingNotes,
  MeetingSpeaker,
  StoredLine,
  TranscriptFile,
} from '../../common/meeting.ts'
import type { ShareInfo } from '../../common/share.ts'
import type { TranscriptEdit } from '../../common/transcript/transcript-edit.ts'
import { readText, replaceFile } from '../basics/atomic-file.ts'
import { KeyedLock } from '../basics/keyed-lock.ts'
import { CodedError } from '../basics/requests.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import { mainText } from '../texts/main-text.ts'
import { CloudCopies } from './cloud-copies.ts'
import { correctedTranscript, editedMetadata, renamedSpeaker, replacedTranscript } from './edit-meeting.ts'
import {
  checkConnected,
  diskAway,
  exists,
  findAudioFile,
  findVideoFile,
  getMeetingFolderName,
  indexEntry,
  isGone,
  readMetadata,
  readRecord,
  transcriptCopyName,
} from './meeting-folder.ts'
import { checkMeetingId, generateMeetingId } from './meeting-id.ts'
import { type Edit, MeetingRegister } from './meeting-register.ts'
import { backfilled, isFromOlderBuild } from './older-entries.ts'
import type { ActiveRecording } from './recording/active-recording.ts'
import type { RecordingTemp } from './recording/recording-temp.ts'
import { UnfinishedMeetings } from './recording/unfinished-meetings.ts'
import { readChat, readNotes } from './side-files.ts'
import { writeMeeting } from './write-meeting.ts'

export interface RecordingServiceOptions {
  userData: string
  settings: Pick<SettingsStore, 'get'>
  /** Where meetings go while the user has chosen no folder. */
  defaultSaveFolder: string
  active: ActiveRecording
  temp: RecordingTemp
}

export interface SaveOptions {
  audioBytes?: Uint8Array | null
  /** In place of the bytes: a file that is copied, however big it is. */
  audioFile?: string
  /** A folder that the user chose for this meeting, in place of the save folder. */
  saveDir?: string
  /** A screen video in the recording temp folder; it moves into the meeting's folder. */
  videoTempPath?: string | null
  /** In place of the name that the meeting's start gives. */
  folderName?: string
  /** Leaves a meeting alone that was saved before. */
  onlyNew?: boolean
}

/**
 * `accessLike`: nobody may read the meeting who can't read all of these; of none, nobody but its owner. Left out, the
 * owner's choice for new meetings decides.
 */
type NewMeetingHook = (meetingId: string, ownerUserId: string | null, accessLike?: string[]) => Promise<void>

/**
 * The meeting library: every meeting is a folder of plain files and a row in its account's index.
 *
 * All operations work on the account that is open when they begin. A change of a meeting that isn't in the
 * list does nothing. A change that can't be written raises, and leaves every file as it was.
 */
export class RecordingService {
  readonly cloud: CloudCopies
  readonly unfinished: UnfinishedMeetings
  readonly #options: RecordingServiceOptions
  readonly #register: MeetingRegister
  readonly #corrections = new KeyedLock()
  #beforeNewMeeting: NewMeetingHook = async () => {}

  constructor(options: RecordingServiceOptions) {
    this.#options = options
    this.#register = new MeetingRegister(options.userData, () => this.getSavePath())
    this.cloud = new CloudCopies(this.#register, () => this.ensureSaveDirectory())
    this.unfinished = new UnfinishedMeetings(options, this.#register, this)
  }

  setLibraryUser(userId: string | null, email: string | null = null): void {
    this.#register.userId = userId || null
    this.#register.email = email
  }

  libraryUserId(): string | null {
    return this.#register.userId
  }

  /** A listener that throws affects neither the change nor other listeners. */
  subscribeMeetingEvents(listener: (...event: MeetingEvent) => void): () => void {
    return this.#register.subscribe(listener)
  }

  /** The hook is awaited before a meeting that comes to be on this device is first saved, and when its recording begins. */
  beforeNewMeeting(hook: NewMeetingHook): void {
    this.#beforeNewMeeting = hook
  }

  /** The hook is awaited before the files of a meeting that has a share link are deleted. */
  beforeSharedMeetingGoes(hook: (shareId: string, ownerUserId: string) => Promise<void>): void {
    this.#register.beforeRemoval = async (folder, ownerUserId) => {
      const share = await readShareInfo(folder)
      if (share && ownerUserId) await hook(share.share_id, ownerUserId)
    }
  }

  /** For whoever adds a meeting in another way than `saveMeeting`, and before one goes up that the backend lacks. */
  announceNewMeeting(
    meetingId: string,
    accessLike?: string[],
    ownerUserId = this.#register.userId,
  ): Promise<void> {
    return this.#beforeNewMeeting(meetingId, ownerUserId, accessLike)
  }

  getSavePath(userId = this.#register.userId): string {
    return this.#options.settings.get('defaultSavePath', userId) || this.#options.defaultSaveFolder
  }

  /** Made when it isn't there, unless it has meetings: then its disk is away, and they would be hidden later. */
  async ensureSaveDirectory(userId = this.#register.userId): Promise<string> {
    const path = this.getSavePath(userId)
    if (await exists(path)) return path
    const entries = await this.#register.index.loadIndex(userId)
    const isUsed = entries.some(({ folder_path }) => dirname(folder_path) === path)
    if (isUsed) await checkConnected(path)
    // the documents folder may well have nothing else
    const isChosen = path !== this.#options.defaultSaveFolder
    if (isUsed && isChosen && !(await isGone(path))) throw diskAway(path)
    await mkdir(path, { recursive: true, mode: 0o700 })
    return path
  }

  /** Whether a meeting's folder was removed. An empty default save folder is no sign that a disk is away. */
  async isFolderGone(folder: string): Promise<boolean> {
    const isInDefault = dirname(folder) === this.#options.defaultSaveFolder && (await exists(dirname(folder)))
    return isInDefault ? !(await exists(folder)) : isGone(folder)
  }

  generateMeetingId = generateMeetingId

  // Saving and reading

  /** Returns the meeting's folder. Saving the same meeting again writes over its own files. */
  async saveMeeting(
    meetingId: string,
    metadata: MeetingMetadata,
    lines: readonly StoredLine[],
    options: SaveOptions = {},
  ): Promise<string> {
    checkMeetingId(meetingId)
    const { saveDir, folderName = getMeetingFolderName(metadata.date) } = options
    const ownerUserId = this.unfinished.ownerOf(meetingId)
    const wanted = join(saveDir ?? (await this.ensureSaveDirectory(ownerUserId)), folderName)
    return this.#register.withMeetingLock(meetingId, async () => {
      const isSaved = options.onlyNew && (await this.#register.savedFolder(meetingId, ownerUserId))
      if (isSaved) return isSaved
      const owner = this.#register.ownerOf(ownerUserId)
      const saved = { ...metadata, meeting_id: meetingId, owner, speakers: metadata.speakers ?? [] }
      const video = await this.#acceptedVideo(options.videoTempPath)
      const chat = this.#partialSidePath(meetingId, 'chat')
      const notes = this.#partialSidePath(meetingId, 'notes')
      let placed: string[] = []
      if (!(await this.#register.find(meetingId, ownerUserId)))
        await this.#beforeNewMeeting(meetingId, ownerUserId, metadata.merged_from)
      await this.#register.beforeChange(meetingId, ownerUserId, 'edit')
      const folder = await this.#register.fillFolder(meetingId, ownerUserId, wanted, async folder => {
        const recorded = { audioBytes: options.audioBytes, audioFile: options.audioFile, video, chat, notes }
        placed = await writeMeeting(folder, saved, lines, recorded)
        const created_at = saved.created_at ?? new Date().toISOString()
        await this.#register.index.addToIndex({ ...indexEntry(saved, folder), created_at }, ownerUserId)
      })
      for (const path of placed) await rm(path, { force: true }).catch(() => {})
      this.#register.emit('saved', meetingId)
      return folder
    })
  }

  async createMergedMeeting(
    meetingId: string,
    metadata: MeetingMetadata,
    lines: readonly StoredLine[],
    audioBytes?: Uint8Array | null,
  ): Promise<string> {
    const folderName = `${getMeetingFolderName(metadata.date)}_MERGED-${checkMeetingId(meetingId).slice(0, 8)}`
    return this.saveMeeting(meetingId, metadata, lines, { audioBytes, folderName })
  }

  /** For a save folder that the user has just chosen: it may have meetings from an earlier computer. */
  takeFoundIn(): Promise<void> {
    return this.#register.takeFoundIn()
  }

  /** Newest first. */
  async getMeetingsList(): Promise<MeetingIndexEntry[]> {
    const userId = this.#register.userId
    let entries = await this.#register.index.loadIndex(userId)
    if (entries.some(isFromOlderBuild)) {
      entries = await this.#register.index.updateIndex(userId, backfilled)
    }
    return entries
      .map(entry => ({ entry, time: Date.parse(entry.date) || 0 }))
      .sort((a, b) => b.time - a.time)
      .map(({ entry }) => entry)
  }

  /** Null when the meeting isn't in the list, or its files can't be read. */
  async getMeetingData(meetingId: string): Promise<MeetingData | null> {
    const folder = await this.getMeetingFolderPath(meetingId)
    const metadata = folder && (await readMetadata(folder))
    const transcript = folder && (await readRecord<TranscriptFile>(join(folder, 'transcript.json')))
    if (!metadata || !transcript) return null
    return {
      metadata,
      utterances: Array.isArray(transcript.utterances) ? transcript.utterances : [],
      audio_path: await findAudioFile(folder),
      video_path: await findVideoFile(folder),
      summary: await readText(join(folder, 'summary.md')).catch(() => null),
      notes: await readNotes(join(folder, 'notes.json')),
    }
  }

  /**
   * The folders below which a recording may be played and copied elsewhere. Its meeting may lie outside the save folder:
   * the user chose another one since, or a place for this meeting alone.
   */
  async mediaFolders(file: string): Promise<string[]> {
    const { userData, settings, defaultSaveFolder } = this.#options
    const entries = await this.#register.index.loadIndex(this.#register.userId)
    const name = basename(dirname(file))
    const own = entries.map(row => row.folder_path).filter(folder => basename(folder) === name)
    return [settings.get('defaultSavePath'), defaultSaveFolder, userData, ...own]
  }

  findMeeting(meetingId: string): Promise<MeetingIndexEntry | null> {
    return this.#register.find(meetingId)
  }

  /** The folder need not be there. */
  async getMeetingFolderPath(meetingId: string): Promise<string | null> {
    return (await this.findMeeting(meetingId))?.folder_path ?? null
  }

  async meetingFolder(meetingId: string): Promise<string | null> {
    const folder = await this.getMeetingFolderPath(meetingId)
    return folder && (await exists(folder)) ? folder : null
  }

  // Edits

  /** This and the next ones return false, and change nothing, when the meeting is gone. */
  async updateMeetingTitle(
    meetingId: string,
    title: string,
    source: 'user' | 'auto' = 'user',
  ): Promise<boolean> {
    return this.#change('titleChanged', meetingId, async folder => {
      const entitle = (metadata: MeetingMetadata) => ({ ...metadata, title, title_source: source })
      const changed = { parts: ['title'], isAutomatic: source === 'auto' }
      return { files: [await editedMetadata(folder, entitle)], row: { title }, changed }
    })
  }

  async updateSummary(meetingId: string, text: string): Promise<void> {
    const changed = { parts: ['summary'], isAutomatic: true }
    const plan = (folder: string): Edit => ({ files: [[join(folder, 'summary.md'), text]], changed })
    await this.#change('summaryChanged', meetingId, plan)
  }

  /** `entityId` links the speaker to a person, null ends the link, and without it the link stays. */
  async updateSpeakerLabel(
    meetingId: string,
    speakerId: number,
    label: string,
    entityId?: string | null,
  ): Promise<boolean> {
    const plan = (folder: string) => renamedSpeaker(folder, speakerId, label, entityId)
    return this.#change('speakersChanged', meetingId, plan)
  }

  /**
   * A correction by the user brings speakers and lines as they were shown. A later one must land later, however
   * long the earlier one takes.
   */
  withCorrectionLock<T>(meetingId: string, correct: () => Promise<T>): Promise<T> {
    return this.#corrections.run(meetingId, correct)
  }

  /** When every change that has begun is on disk. */
  async idle(): Promise<void> {
    await this.#corrections.idle()
    await this.#register.idle()
  }

  /**
   * Replaces what was said and by whom; `patch` changes further fields of the metadata with it. `read` is the meeting
   * as the writer knew it: what others have changed since isn't lost.
   */
  async updateTranscript(
    meetingId: string,
    lines: readonly StoredLine[],
    speakers: MeetingSpeaker[],
    patch: Partial<MeetingMetadata> = {},
    { isAutomatic = false, read }: { isAutomatic?: boolean; read?: MeetingData | null } = {},
  ): Promise<boolean> {
    return this.#change('transcriptChanged', meetingId, async folder => {
      const edit = await replacedTranscript(folder, { lines, speakers }, patch, read)
      return { ...edit, changed: { ...edit.changed, isAutomatic } }
    })
  }

  /** Corrects the lines as they are by now, so that what was corrected elsewhere stays. */
  async correctTranscript(meetingId: string, edit: TranscriptEdit): Promise<boolean> {
    return this.#change('transcriptChanged', meetingId, folder => correctedTranscript(folder, edit))
  }

  async #change(event: MeetingEvent[0], ...edit: Parameters<MeetingRegister['edit']>): Promise<boolean> {
    const isChanged = await this.#register.edit(...edit)
    if (isChanged) this.#register.emit(event, edit[0])
    return isChanged
  }

  /** Keeps the transcript as it was before its first correction; true when there is such a copy. */
  async backupTranscript(meetingId: string): Promise<boolean> {
    try {
      return await this.#register.edit(meetingId, async folder => {
        const backup = join(folder, transcriptCopyName(1))
        return (await exists(backup)) ? { files: [] } : copyTranscript(folder, backup)
      })
    } catch (error) {
      console.error('[RecordingService] backupTranscript failed:', error)
      return false
    }
  }

  /** Keeps the transcript as it is now, beside all earlier copies. */
  async keepTranscript(meetingId: string): Promise<void> {
    await this.#register.edit(meetingId, async folder => {
      let n = 1
      while (await exists(join(folder, transcriptCopyName(n)))) n += 1
      return copyTranscript(folder, join(folder, transcriptCopyName(n)))
    })
  }

  // Leaving and coming back

  /** Removes the meeting and its files for good. Returns what the user should know of files that are left. */
  async deleteMeeting(meetingId: string): Promise<string | null> {
    const leftBehind = await this.#register.remove(meetingId)
    this.#register.emit('deleted', meetingId)
    return leftBehind
  }

  /** Takes the meeting off the list and leaves its folder. */
  async detachMeeting(meetingId: string): Promise<void> {
    if (!(await this.#register.find(meetingId))) return
    await this.#register.removeRow(meetingId, this.#register.userId)
    this.#register.emit('deleted', meetingId)
  }

  /** Removes what earlier versions left of deleted meetings. */
  removeLeftCopies(): Promise<void> {
    return this.#register.index.removeLeftCopies()
  }

  /** For whoever moves a meeting's folder: nothing else happens to the meeting meanwhile. */
  withMeetingLock<T>(meetingId: string, work: () => Promise<T>): Promise<T> {
    return this.#register.withMeetingLock(meetingId, work)
  }

  /** For whoever moves a folder back among the meetings: until then nobody else takes a name there. */
  withFolderNameLock<T>(work: () => Promise<T>): Promise<T> {
    return this.#register.withFolderNameLock(work)
  }

  async reattachMeeting(entry: MeetingIndexEntry): Promise<void> {
    await this.#register.index.addToIndex(entry, this.#register.userId)
    this.#register.emit('restored', entry.id)
  }

  // Side files; those of a meeting that is still being recorded wait for its folder

  /** A damaged file is set aside, and one that can't be reached is an error: the next save would replace it. */
  async loadChat(meetingId: string): Promise<ChatMessage[]> {
    const path = await this.#sidePath(meetingId, 'chat').catch(() => null)
    return path ? readChat(path) : []
  }

  /** `read` is the chat as the writer knew it: what a sync has added since stays. */
  async saveChat(meetingId: string, messages: ChatMessage[], read?: ChatMessage[]): Promise<void> {
    const chatOf = (messages: ChatMessage[]): MeetingChatFile => ({
      meeting_id: meetingId,
      updated_at: new Date().toISOString(),
      messages,
    })
    await this.#register.edit(
      meetingId,
      async folder => {
        const path = join(folder, 'chat.json')
        const all = read ? withNewMessages(messages, await readChat(path), read) : messages
        return { files: [[path, chatOf(all)]], changed: { parts: ['chat'] } }
      },
      () => this.#keepForSave(meetingId, 'chat', chatOf(messages)),
    )
  }

  async loadNotes(meetingId: string): Promise<MeetingNotes | null> {
    const path = await this.#sidePath(meetingId, 'notes').catch(() => null)
    return path ? readNotes(path) : null
  }

  saveNotes(meetingId: string, notes: MeetingNotes): Promise<void> {
    return this.editNotes(meetingId, () => notes)
  }

  /** Reads and replaces the notes in one step, so that no other change gets lost. Null leaves them as they are. */
  async editNotes(
    meetingId: string,
    edit: (notes: MeetingNotes | null) => MeetingNotes | null,
  ): Promise<void> {
    await this.#change(
      'notesChanged',
      meetingId,
      async folder => {
        const path = join(folder, 'notes.json')
        const notes = edit(await readNotes(path))
        const changed = { parts: ['notes'], isAutomatic: true }
        return { files: notes ? [[path, notes]] : [], changed }
      },
      async () => {
        const notes = edit(await readNotes(this.#partialSidePath(meetingId, 'notes')))
        if (notes) await this.#keepForSave(meetingId, 'notes', notes)
      },
    )
  }

  async getShareInfo(meetingId: string): Promise<ShareInfo | null> {
    const folder = await this.meetingFolder(meetingId)
    return folder ? readShareInfo(folder) : null
  }

  /** `isLocalOnly` when it is no news for other devices. */
  async saveShareInfo(meetingId: string, info: ShareInfo, isLocalOnly = false): Promise<void> {
    await this.#register.edit(
      meetingId,
      folder => ({
        files: [[join(folder, 'share.json'), info]],
        changed: { parts: ['share'] },
        isLocalOnly,
      }),
      () => Promise.reject(new Error(mainText('errors.meetingNotFound'))),
    )
  }

  async #acceptedVideo(path: string | null | undefined): Promise<string | null> {
    if (!path) return null
    if (await this.#options.temp.isInsideRecordingTemp(path)) return path
    console.warn('[Recording] ignoring video temp path outside recording-temp')
    return null
  }

  #partialSidePath(meetingId: string, kind: SideFile): string {
    return join(
      this.#options.userData,
      `partial-${kind === 'chat' ? 'chats' : kind}`,
      `${checkMeetingId(meetingId)}.json`,
    )
  }

  /** Until the meeting has its folder. An answer can outlive its meeting, and must not leave a file behind then. */
  async #keepForSave(meetingId: string, kind: SideFile, content: object): Promise<void> {
    const path = this.#partialSidePath(meetingId, kind)
    if (!this.#options.active.isUnderWay(meetingId))
      throw new CodedError('not_found', mainText('errors.meetingNotFound'))
    await replaceFile(path, content)
  }

  async #sidePath(meetingId: string, kind: SideFile): Promise<string> {
    const folder = await this.meetingFolder(meetingId)
    return folder ? join(folder, `${kind}.json`) : this.#partialSidePath(meetingId, kind)
  }
}

async function readShareInfo(folder: string): Promise<ShareInfo | null> {
  const info = await readRecord<ShareInfo>(join(folder, 'share.json'))
  return info?.share_id && info.url ? info : null
}

async function copyTranscript(folder: string, copy: string): Promise<Edit> {
  return { files: [[copy, await readFile(join(folder, 'transcript.json'))]], isLocalOnly: true }
}

type SideFile = 'chat' | 'notes'
