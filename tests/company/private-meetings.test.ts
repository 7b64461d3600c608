/*
 * Checks that a new meeting still becomes private when the app dies right after its upload. Four
 * ways of creating a meeting run against a library that tells the company client beforehand which
 * meeting to expect, and the client keeps that on disk. The test copies the file when the sync
 * hears of the meeting, puts the copy back after signing out, and signs in again to see which
 * requests follow.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { MeetingMetadata, Utterance } from '../../common/meeting.ts'
import { saveImportedMeeting } from '../../main/import/meeting-importer.ts'
import { MEMBER, refused, testBackend } from '../support/company-client.ts'
import { type Library, openLibrary } from '../support/library.ts'

/**
 * Builds well-formed version 4 ids that differ in their first digit: 2 gives
 * 21111111-1111-4111-8111-111111111111.
 */
const [FIRST, SECOND, NEW] = [1, 2, 3].map(n => `${n}1111111-1111-4111-8111-111111111111`) as [
  string,
  string,
  string,
]
const line: Utterance = {
  ...{ id: 'l1', speaker_id: 0, text: 'Between us.', start: 0, end: 1, channel: 0 },
  ...{ language: 'en', confidence: 1, words: [], is_final: true },
}
/**
 * The given fields are spread last and so win over the defaults.
 */
const metadata = (id: string, fields: Partial<MeetingMetadata> = {}): MeetingMetadata => ({
  ...{ meeting_id: id, title: 'Budget', date: '2030-01-02T03:04:05.000Z', duration_seconds: 60 },
  ...{ languages_detected: ['en'], speakers: [], ...fields },
})

const ways: Record<string, (library: Library) => Promise<unknown>> = {
  recorded: async ({ recordings }) => {
    await recordings.unfinished.beginPartialTranscript(NEW, '2030-01-02T03:04:05.000Z')
    await recordings.saveMeeting(NEW, metadata(NEW), [line])
  },
  recovered: async ({ recordings, active }) => {
    await recordings.unfinished.beginPartialTranscript(NEW, '2030-01-02T03:04:05.000Z')
    await recordings.unfinished.partials.appendPartialUtterance(NEW, line)
    // The active id is cleared before the recovery, so that the partial transcript counts as left
    // behind.
    active.clearActiveRecordingId()
    await recordings.unfinished.recoverOrphanedPartials()
  },
  imported: async ({ recordings, userData }) => {
    const filePath = join(userData, 'budget.mp3')
    mkdirSync(userData, { recursive: true })
    writeFileSync(filePath, 'ID3')
    const deps = {
      ...{ recordings, track: () => {}, extractFromMeeting: async () => {} },
      summaries: { generateSummary: () => new Promise<never>(() => {}) },
    }
    const input = { filePath, utterances: [line], speakers: [], durationSec: 60 }
    const scope = { userId: 'ann', email: null, signal: new AbortController().signal }
    // The summary in these dependencies never settles, so the import is not awaited. The meeting's
    // appearance in the list is the sign that it was saved.
    void saveImportedMeeting(deps, input, scope, () => {})
    await vi.waitFor(async () => expect(await recordings.getMeetingsList()).toHaveLength(1))
  },
  merged: ({ recordings }) =>
    recordings.createMergedMeeting(NEW, metadata(NEW, { merged_from: [FIRST, SECOND] }), [line]),
}

test.each(Object.keys(ways))(
  'a meeting that was %s is private after a crash right after its upload',
  async way => {
    // While the account cannot be asked for, the client does not learn the default visibility, and
    // the expectation has to wait on disk.
    const backend = testBackend(request => (request.startsWith('GET /me') ? refused(503) : undefined))
    const file = join(backend.folder, 'pending-visibility.json')
    const library = openLibrary(join(backend.folder, 'profile'), 'ann')
    const client = backend.signIn()
    // Must be registered before a meeting is created, or the client would not hear of it in time.
    library.recordings.beforeNewMeeting((...meeting) => client.expectMeeting(...meeting))
    /** What is on disk when the sync first hears of the meeting, and may upload it. */
    const known = new Promise<[string, string]>(resolve =>
      library.recordings.cloud.beforeChange(async id => resolve([id, readFileSync(file, 'utf8')])),
    )
    await ways[way]?.(library)
    // Later calls to resolve change nothing, so this is the state at the very first change.
    const [meetingId, onDisk] = await known
    client.signOut()

    // Undoes whatever was written after that moment, as if the process had stopped there.
    writeFileSync(file, onDisk)
    backend.answer = request => (request === 'GET /me' ? { ...MEMBER, myDefault: 'participants' } : undefined)
    // Requests of the first session must not count as those of the second.
    backend.sent.length = 0
    await backend.signIn().identity.announce()
    // An empty object means that nothing is pending any more, so the requests can be compared in
    // full and in order.
    await vi.waitFor(() => expect(readFileSync(file, 'utf8')).toBe('{}'))
    expect(backend.sent.filter(request => request.startsWith('PUT'))).toEqual([
      `PUT /meetings/${meetingId}/visibility {"visibility":"participants","teamId":null}`,
      `PUT /meetings/${meetingId}/participants {"userIds":[]}`,
    ])
  },
)
