/*
 * Saves one short meeting through the page's own bridge and checks the result from two sides. The
 * page half runs in a single evaluate call, in an order it depends on: an account, an id, the
 * save, and then the summary, audio and list that need a saved meeting. The other half reads the
 * files left on disk under the app's profile.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { MeetingMetadata, Utterance } from '../../common/meeting.ts'
import { type App, launchApp } from '../support/launch.ts'

declare const pellwyn: Pellwyn

let app: App
beforeAll(async () => {
  app = await launchApp()
})
afterAll(() => app.discard())

test('a meeting saved from the page is a folder of readable files, with a title and a summary of its own', async () => {
  // The index sets times and speakers: u0 runs from 0 to 4, u1 from 5 to 9 and u2 from 10 to 14,
  // spoken by 0, 1 and 0. So the promise about the carrier is Anna's, who has id 1 in the
  // metadata.
  const lines = [
    'We agreed to move the launch to May.',
    'Anna will write to the carrier by Friday.',
    'Good.',
  ].map(
    (text, i): Utterance => ({
      id: `u${i}`,
      speaker_id: i % 2,
      channel: i % 2,
      text,
      start: i * 5,
      end: i * 5 + 4,
      language: 'en',
      confidence: 1,
      is_final: true,
      words: [],
    }),
  )
  const metadata: Omit<MeetingMetadata, 'meeting_id'> = {
    title: 'Untitled Meeting',
    title_source: 'auto',
    date: '2026-12-21T14:00:00.000Z',
    duration_seconds: 15,
    languages_detected: ['en'],
    speakers: [
      { id: 0, label: 'Me' },
      { id: 1, label: 'Anna Schmidt' },
    ],
  }
  // The callback is sent to the page as source, so the lines and metadata have to go in as an
  // argument. What comes back must be serialisable, hence a status and a length rather than the
  // response itself.
  const { list, summary, played } = await app.page.evaluate(
    async ([lines, metadata]) => {
      const signedUp = await pellwyn.auth.signUp('ada@example.com', 'a long password')
      if (!signedUp.success) throw new Error(signedUp.error)
      const id = await pellwyn.files.generateMeetingId()
      const meeting_id = (id.success && id.data) || ''
      const saved = await pellwyn.files.saveMeeting(
        meeting_id,
        { ...metadata, meeting_id },
        lines,
        new Uint8Array(5000),
      )
      if (!saved.success) throw new Error(saved.error)
      const summary = await pellwyn.summary.generate(meeting_id)
      const opened = await pellwyn.files.getMeetingData(meeting_id)
      const audio = (opened.success && opened.data?.audio_path) || ''
      // A byte range counts both of its ends, so 1000-1999 asks for 1000 of the 5000 bytes saved.
      // Status 206 means that a part was served; 200 would mean the whole file.
      const part = await fetch(`/local-file${encodeURI(audio)}`, { headers: { range: 'bytes=1000-1999' } })
      const played = [part.status, (await part.arrayBuffer()).byteLength]
      return { list: await pellwyn.files.getMeetingsList(), summary, played }
    },
    [lines, metadata] as const,
  )
  expect(summary).toMatchObject({ success: true, data: expect.stringContaining('launch') })
  expect(played).toEqual([206, 1000])
  // A failed call gives an empty list, so the match below fails with a readable difference.
  const [meeting] = list.success && list.data ? list.data : []
  expect(meeting).toMatchObject({
    participants: expect.arrayContaining(['Anna Schmidt']),
    duration_seconds: 15,
  })
  expect(meeting?.title).not.toBe('Untitled Meeting')

  const library = join(app.profile, 'Documents', 'Tavrine')
  const folder = join(library, readdirSync(library)[0] ?? '')
  expect(readFileSync(join(folder, 'transcript.txt'), 'utf8')).toContain(
    'Anna will write to the carrier by Friday.',
  )
  expect(readFileSync(join(folder, 'summary.md'), 'utf8')).toMatch(/^# Meeting Summary\n/)
})
