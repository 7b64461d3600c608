import { join } from 'node:path'
import { removeLeftovers } from '../../basics/atomic-file.ts'
import { checkMeetingId } from '../meeting-id.ts'
import type { MeetingRegister } from '../meeting-register.ts'
import type { RecordingService, RecordingServiceOptions } from '../recording-service.ts'
import { PartialTranscripts } from './partial-transcripts.ts'
import { readJournal, recoveredMetadata } from './recovered-meeting.ts'

type Recorder = Pick<RecordingServiceOptions, 'userData' | 'active' | 'temp'>
type Library = Pick<RecordingService, 'saveMeeting' | 'announceNewMeeting'>

/** Meetings from their first second until they are saved, also by the recovery after a crash. */
export class UnfinishedMeetings {
  readonly #recorder: Recorder
  readonly #register: MeetingRegister
  readonly #library: Library
  readonly partials: PartialTranscripts
  /** A meeting belongs to whoever was signed in when it began, or to the owner its journal names. */
  readonly #owners = new Map<string, string | null>()
  #isRecovering = false
  /** The last pass found a recording that couldn't be saved. */
  isWaiting = false

  constructor(recorder: Recorder, register: MeetingRegister, library: Library) {
    this.#recorder = recorder
    this.#register = register
    this.#library = library
    this.partials = new PartialTranscripts(recorder.userData)
  }

  ownerOf(meetingId: string): string | null {
    const owner = this.#owners.get(meetingId)
    return owner === undefined ? this.#register.userId : owner
  }

  /** Never disturbs the recording. */
  async beginPartialTranscript(meetingId: string, startedAt: string, inPerson = false): Promise<void> {
    try {
      checkMeetingId(meetingId)
      const { userId } = this.#register
      this.#owners.set(meetingId, userId)
      this.#recorder.active.begin(meetingId)
      await this.partials.beginPartialTranscript(meetingId, { startedAt, ownerUserId: userId, inPerson })
      await this.#library.announceNewMeeting(meetingId, undefined, userId)
    } catch (error) {
      console.warn('[Recovery] Failed to begin partial transcript:', error)
    }
  }

  /** The meeting is saved, or thrown away. */
  async discardPartialTranscript(meetingId: string): Promise<void> {
    this.#owners.delete(meetingId)
    await this.partials.discardPartialTranscript(meetingId).catch(() => {})
  }

  /**
   * Turns what a crash left of recordings into saved meetings, and ends the changes it interrupted. What can't
   * be recovered now, because the disk is full, stays for the next pass; returns whether there is any of that.
   */
  async recoverOrphanedPartials(): Promise<boolean> {
    if (this.#isRecovering) {
      console.log('[Recovery] already running — skipping overlapping pass')
      return false
    }
    this.#isRecovering = true
    let isLeft = false
    this.isWaiting = false
    try {
      const { active, temp, userData } = this.#recorder
      const ownFolders = ['', 'partial-meetings', 'partial-chats', 'partial-notes']
      for (const folder of ownFolders) await removeLeftovers(join(userData, folder))
      isLeft = await this.#register.settleInterruptedChanges()
      const isUnderWay = (meetingId: string) => active.isUnderWay(meetingId)
      const orphans = new Set([...(await this.partials.orphans(isUnderWay)), ...(await temp.meetingIds())])
      for (const meetingId of orphans) {
        if (isUnderWay(meetingId)) {
          console.log(`[Recovery] skipping ${meetingId} — still actively recording`)
          continue
        }
        await this.#recover(meetingId).catch(error => {
          isLeft = true
          this.isWaiting = true
          console.error('[Recovery] Failed to recover', meetingId, error)
        })
      }
      return isLeft
    } finally {
      this.#isRecovering = false
    }
  }

  async #recover(meetingId: string): Promise<void> {
    const { temp } = this.#recorder
    const unfinished = await this.partials.unfinishedLines(meetingId)
    const journal = await readJournal(this.partials.partialPath(meetingId), unfinished)
    const { ownerUserId: begunBy = null } = journal
    const ownerUserId = begunBy ?? this.#register.userId
    // the crash may have come between the save and the end of these files
    const isSaved =
      (await this.#register.savedFolder(meetingId, ownerUserId)) ??
      (await this.#register.savedFolder(meetingId, begunBy))
    if (!isSaved) {
      const audioBytes = await temp.readTempAudioForSave(meetingId)
      const videoTempPath = await temp.findTempVideo(meetingId)
      if (journal.lines.length || audioBytes || videoTempPath) {
        this.#owners.set(meetingId, ownerUserId)
        const metadata = recoveredMetadata(meetingId, journal, audioBytes, new Date())
        const options = { audioBytes, videoTempPath, onlyNew: true }
        await this.#library.saveMeeting(meetingId, metadata, journal.lines, options)
        const found = `${journal.lines.length} utterances, audio=${!!audioBytes}, video=${!!videoTempPath}`
        console.log(`[Recovery] Recovered meeting ${meetingId} — ${found}`)
      }
    }
    await this.discardPartialTranscript(meetingId)
    await temp.discardTemp(meetingId)
  }
}
