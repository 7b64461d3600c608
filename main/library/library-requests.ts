/*
 * Registers the functions that answer requests about the library, under the namespaces `files`,
 * `trash`, `audioTemp` and `audio`. The work itself is done by the services passed in; what is
 * added here are checks of the arguments, dialogs, and the order of calls that span several
 * services. Corrections and replacements of a transcript and renamed speakers run under the
 * meeting's correction lock, so that one finishes reading and writing before the next starts.
 * Where the service answers that a meeting wasn't found, `checkFound` turns that into an error.
 */
import { copyFile, realpath } from 'node:fs/promises'
import { basename } from 'node:path'
import type { MeetingMetadata, MeetingSpeaker, StoredLine, Utterance } from '../../common/meeting.ts'
import { meetingText } from '../../common/transcript/meeting-text.ts'
import { isRecord } from '../../common/values.ts'
import type { Dialogs } from '../../platform/dialogs.ts'
import { logError } from '../basics/error-log.ts'
import { inBackground } from '../basics/in-background.ts'
import { isInside } from '../basics/inside.ts'
import type { Push } from '../basics/push.ts'
import { CodedError, type Handle, textOf } from '../basics/requests.ts'
import { mainText } from '../texts/main-text.ts'
import { checkConnected, findAudioFile, isMediaFileName } from './meeting-folder.ts'
import type { MeetingTrash } from './meeting-trash.ts'
import type { RecordingTemp } from './recording/recording-temp.ts'
import type { RecordingService, SaveOptions } from './recording-service.ts'
import { distinctSpeakerCount, dominantSpeakerShare, replacementGuard } from './replacement-guard.ts'
import { placeFile } from './write-meeting.ts'

/**
 * The calls into other subsystems are those whose order or result matters. Whatever only follows a change
 * subscribes to `RecordingService.subscribeMeetingEvents`.
 */
export interface LibraryServices {
  recordings: RecordingService
  temp: RecordingTemp
  trash: MeetingTrash
  dialogs: Dialogs
  recoveryReminder: { onRecordingSaved: () => Promise<unknown> }
  cloud: {
    deleteCloudMeeting: (meetingId: string) => Promise<void>
    /**
     * What this resolves to isn't used: `ensureCloudAudio` looks into the folder afterwards.
     */
    downloadCloudRecordings: (row: { id: string; audio_url: string }, folder: string) => Promise<unknown>
  }
  shares: { revokeSoon: (shareId: string, userId: string) => Promise<void> }
  liveRelay: {
    start: (meeting: { meetingId: string; startedAt: string }) => void
    pushUtterance: (meetingId: string, line: Utterance) => void
    stop: (meetingId?: string) => void
  }
}

export function registerFilesHandlers(handle: Handle, services: LibraryServices): void {
  const { recordings, temp, trash, dialogs, recoveryReminder, cloud, shares, liveRelay } = services
  // Lets the service end a share while the meeting still exists.
  recordings.beforeSharedMeetingGoes((shareId, userId) => shares.revokeSoon(shareId, userId))

  async function save(
    [meetingId, metadata, lines, audioBytes, videoTempPath]: SaveArguments,
    options: SaveOptions = {},
  ): Promise<string> {
    checkMeeting(metadata, lines)
    // An empty array counts as no sound too, so the temporary copy of the recording is used in
    // both cases.
    const sound = audioBytes?.length ? audioBytes : await temp.readTempAudioForSave(meetingId)
    const recorded = { audioBytes: sound, videoTempPath, ...options }
    const folder = await recordings.saveMeeting(meetingId, metadata, lines, recorded)
    // An uploaded file wasn't recorded here, so there is nothing to remind of. The check runs in
    // the background, because its failure must not make a finished save look failed.
    if (metadata.origin !== 'uploaded') {
      inBackground('RecoveryReminder', 'check after a recording failed', () =>
        recoveryReminder.onRecordingSaved(),
      )
    }
    return folder
  }

  // Serves both `updateTranscript` and `reprocessTranscript`. Reads the stored meeting, lets the
  // guard compare, keeps a copy and then writes, all under one lock. `shown` holds the speakers as
  // the caller displayed them, if these may differ from the stored ones.
  async function replaceTranscript(
    meetingId: string,
    lines: StoredLine[],
    speakers: MeetingSpeaker[],
    patch?: Partial<MeetingMetadata>,
    isAccepted?: boolean,
    shown?: MeetingSpeaker[],
  ): Promise<void> {
    if (!Array.isArray(lines) || !Array.isArray(speakers)) throw new Error(mainText('errors.invalidRequest'))
    await recordings.withCorrectionLock(meetingId, async () => {
      // Read only inside the lock, so that a correction made just before is compared and copied
      // too.
      const stored = await recordings.getMeetingData(meetingId)
      // A missing meeting gives no lines here and is reported by `checkFound` after the attempt to
      // write.
      const before = stored?.utterances ?? []
      if (!isAccepted && replacementGuard(before, lines, stored?.metadata)) {
        // Writes both sides briefly for the log: 2 speakers with a largest share of 0.5 become
        // "2spk/dom0.50".
        const [old, refused] = [before, lines].map(
          each => `${distinctSpeakerCount(each)}spk/dom${dominantSpeakerShare(each).toFixed(2)}`,
        )
        logError('files', `transcript replacement refused for ${meetingId}: ${old} -> ${refused}`)
        // The code tells this refusal from other failures; the caller may repeat the request with
        // `isAccepted`.
        throw new CodedError('no_improvement', 'no improvement found')
      }
      // Has to come before the write: if the copy fails, the old lines are still in place. An
      // empty transcript needs none.
      if (before.length > 0) await recordings.keepTranscript(meetingId)
      // Tells the service which state the new speakers are based on, so that a name given in the
      // meantime isn't overwritten by an older one.
      const read = stored && shown ? { ...stored, metadata: { ...stored.metadata, speakers: shown } } : stored
      checkFound(await recordings.updateTranscript(meetingId, lines, speakers, patch, { read }))
    })
  }

  handle('files', {
    saveMeeting: (...meeting) => save(meeting),
    saveMeetingAs: async (...meeting) => {
      const saveDir = await dialogs.chooseFolder(mainText('dialog.saveMeetingTo'))
      // A cancelled dialog saves nothing and answers null.
      return saveDir ? save(meeting, { saveDir }) : null
    },
    getMeetingsList: () => recordings.getMeetingsList(),
    getMeetingData: meetingId => recordings.getMeetingData(meetingId),
    getMeetingText: async meetingId => {
      const meeting = await recordings.getMeetingData(meetingId)
      // The folder matters only when the meeting can't be read: if its disk is away, the user gets
      // that error instead of a plain null.
      const folder = meeting ? null : await recordings.getMeetingFolderPath(meetingId)
      if (folder) await checkConnected(folder)
      return meeting && meetingText(meeting)
    },
    downloadRecording: async (path, suggestedName) => {
      // Resolves links and ".." first, so that the name and the place are checked on the real
      // file. A path that doesn't exist becomes null and is refused below.
      const file = await realpath(path).catch(() => null)
      // the user-data folder, which is one of them, also holds keys
      if (!file || !isMediaFileName(file) || !(await isInside(file, await recordings.mediaFolders(file)))) {
        throw new Error(mainText('errors.recordingNotFound'))
      }
      // Only the last part of a name is proposed, and an empty suggestion falls back to the
      // recording's own name, such as "audio.ogg".
      const proposal = basename(suggestedName || path)
      const target = await dialogs.chooseSavePath(mainText('dialog.downloadRecording'), proposal)
      // Copies from the resolved path that was checked, not from the one that was sent.
      if (target) await placeFile(file, target, copyFile)
      return target
    },
    deleteMeeting: async meetingId => {
      const leftBehind = await recordings.deleteMeeting(meetingId)
      // Not awaited, so the answer doesn't depend on the network. The `catch` keeps a failure from
      // becoming an unhandled rejection.
      cloud.deleteCloudMeeting(meetingId).catch(error => {
        console.warn('[Sync] cloud delete gave up:', meetingId, error.message)
      })
      // Thrown last: files that couldn't be removed don't keep the cloud copy from being deleted.
      if (leftBehind) throw new CodedError('files_left_behind', leftBehind)
    },
    updateMeetingTitle: async (meetingId, title) => {
      checkFound(await recordings.updateMeetingTitle(meetingId, textOf(title), 'user'))
    },
    updateSpeakerLabel: async (meetingId, speakerId, label) => {
      const name = textOf(label)
      const rename = () => recordings.updateSpeakerLabel(meetingId, speakerId, name)
      // The speakers' names are also part of the transcript files, so a rename waits its turn
      // among the corrections.
      checkFound(await recordings.withCorrectionLock(meetingId, rename))
    },
    correctTranscript: (meetingId, edit) =>
      recordings.withCorrectionLock(meetingId, async () => {
        // Comes first, so that the copy holds the lines from before the correction.
        await recordings.backupTranscript(meetingId)
        checkFound(await recordings.correctTranscript(meetingId, edit))
      }),
    updateTranscript: replaceTranscript,
    reprocessTranscript: replaceTranscript,
    generateMeetingId: () => recordings.generateMeetingId(),
    createMergedMeeting: async (meetingId, metadata, lines, audioBytes) => {
      checkMeeting(metadata, lines)
      return recordings.createMergedMeeting(meetingId, metadata, lines, audioBytes)
    },
    ensureCloudAudio: async meetingId => {
      const folder = await recordings.getMeetingFolderPath(meetingId)
      const local = folder && (await findAudioFile(folder))
      // Answers the local file if there is one, and null for a meeting without a folder.
      if (!folder || local) return local
      const audio_url = (await recordings.getMeetingData(meetingId))?.metadata.audio_url
      if (!audio_url) return null
      await cloud.downloadCloudRecordings({ id: meetingId, audio_url }, folder)
      // Searches again, since the ending of the downloaded file isn't known here; null if no audio
      // arrived.
      return findAudioFile(folder)
    },
    beginPartialTranscript: async (meetingId, startedAt, inPerson) => {
      // The relay starts only once the partial transcript has begun; if that fails, nothing is
      // relayed.
      await recordings.unfinished.beginPartialTranscript(meetingId, startedAt, inPerson)
      liveRelay.start({ meetingId, startedAt })
    },
    appendPartialUtterance: (meetingId, line) => {
      // Not awaited, so the live relay gets the line without waiting for the disk.
      void recordings.unfinished.partials.appendPartialUtterance(meetingId, line)
      liveRelay.pushUtterance(meetingId, line)
    },
    keepPartialSpeakers: (meetingId, speakers) =>
      void recordings.unfinished.partials.keepPartialSpeakers(meetingId, speakers),
    writeLiveInterim: (meetingId, line) => recordings.unfinished.partials.writeLiveInterim(meetingId, line),
    discardPartialTranscript: async meetingId => {
      await recordings.unfinished.discardPartialTranscript(meetingId)
      liveRelay.stop(meetingId)
    },
  })

  handle('trash', {
    list: () => trash.list(),
    restore: async meetingId => {
      await trash.restore(meetingId)
    },
  })
}

type SaveArguments = [
  meetingId: string,
  metadata: MeetingMetadata,
  lines: StoredLine[],
  audioBytes?: Uint8Array | null,
  videoTempPath?: string | null,
]

/** The crash-safe copy of a running recording. */
export function registerAudioChunkHandlers(
  handle: Handle,
  temp: RecordingTemp,
  sendToMainWindow: Push,
): void {
  handle('audioTemp', {
    // A failure may come long after this request was answered, so it is pushed to the window.
    startTemp: meetingId => temp.startTemp(meetingId, () => sendToMainWindow('audioTemp:failed')),
    // Answers at once; the page doesn't wait until the chunk is written.
    sendChunk: bytes => void temp.writeChunk(bytes),
    finalize: async () => {
      const { path, bytes } = await temp.finalize()
      return { success: true, data: path, bytes }
    },
    discardTemp: async meetingId => {
      if (meetingId) await temp.discardTemp(meetingId)
    },
    releaseActive: meetingId => temp.releaseActive(meetingId),
  })
}

/** The browser behind the windows asks the system itself when a page first records. */
export function registerAudioPermissionHandlers(handle: Handle): void {
  handle('audio', {
    checkPermissions: () => ({ microphone: 'granted', screen: 'granted' }),
    requestMicrophonePermission: () => true,
  })
}

/** A sync may have just taken the meeting away, and the user must not believe that their change was saved. */
function checkFound(isFound: boolean): void {
  if (!isFound) throw new Error(mainText('errors.meetingNotFound'))
}

/**
 * The declared types don't hold at run time for what a page sends. This checks the outer shape
 * only, not the single lines.
 */
function checkMeeting(metadata: unknown, lines: unknown): void {
  if (!isRecord(metadata) || !Array.isArray(lines)) throw new Error(mainText('errors.invalidRequest'))
}
