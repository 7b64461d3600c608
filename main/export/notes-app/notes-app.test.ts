import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { parse } from 'yaml'
import type { MeetingData, MeetingMetadata, MeetingNotes } from '../../../common/meeting.ts'
import { AccountTracker } from '../../basics/account-scope.ts'
import { indexEntry } from '../../library/meeting-folder.ts'
import { inferAttendees, isExportEligible, ownerOf } from './attendees.ts'
import { renderNotesMarkdown } from './meeting-note.ts'
import { type ObsidianDeps, ObsidianExporter } from './obsidian-exporter.ts'

const owner = ownerOf('Mira Holt')
const speakers = (...labels: string[]) => labels.map((label, id) => ({ id, label }))

function meeting(meeting_id: string, changes: Partial<MeetingMetadata> = {}): MeetingData {
  const date = new Date(2026, 2, 4, 9, 5).toISOString()
  return {
    metadata: {
      meeting_id,
      title: 'Plan',
      date,
      duration_seconds: 185,
      languages_detected: ['en'],
      speakers: speakers('Mira', 'Dana'),
      ...changes,
    },
    utterances: [{ speaker_id: 1, text: ' Hello ', start: 65, end: 66 }],
    summary: '# Meeting Summary\n\nWe met.',
    notes: null,
    audio_path: null,
    video_path: null,
  }
}

function open(...meetings: MeetingData[]) {
  const userData = mkdtempSync(join(tmpdir(), 'tavrine-notes-'))
  onTestFinished(() => rmSync(userData, { recursive: true, force: true }))
  const vault = join(userData, 'vault')
  mkdirSync(vault)
  const stored: Record<string, unknown> = { obsidianVaultPath: vault }
  const exporter = new ObsidianExporter({
    userData,
    settings: { get: (key: string) => stored[key], set: async () => {} } as ObsidianDeps['settings'],
    recordings: {
      getMeetingData: async id => meetings.find(({ metadata }) => metadata.meeting_id === id) ?? null,
      getMeetingsList: async () => meetings.map(({ metadata }) => indexEntry(metadata, '')),
    },
    dialogs: { chooseFolder: async () => null },
    account: new AccountTracker().current,
    owner: async () => owner,
  })
  return { userData, vault, exporter, read: (path: string) => readFileSync(join(vault, path), 'utf8') }
}

test('a meeting becomes a note, linked from its attendee but not from the user', async () => {
  const { vault, exporter, read } = open(meeting('a'), meeting('short', { duration_seconds: 179 }))
  expect(await exporter.syncAll()).toEqual({ synced: 1, skipped: 1, people: ['Dana'], needsSpeakers: [] })
  expect(read('Meetings/2026-03-04 Plan.md').split('---\n')[2]).toBe(
    '# Plan\n\n**2026-03-04 09:05 · 3:05 · Mira, Dana**\n\n## Summary\n\nWe met.\n\n## Transcript\n\n**Dana** `[00:01:05]` Hello\n',
  )
  expect(readdirSync(join(vault, 'People'))).toEqual(['Dana.md'])
})

test("neither another meeting's note nor the user's own is overwritten, and no link is lost", async () => {
  const { vault, exporter, read } = open(meeting('a'), meeting('b'))
  for (const folder of ['Meetings', 'People']) mkdirSync(join(vault, folder))
  writeFileSync(join(vault, 'Meetings/2026-03-04 Plan.md'), 'my agenda')
  writeFileSync(join(vault, 'People/Dana.md'), 'Likes tea', { mode: 0o600 })
  await Promise.all(['a', 'b', 'b', 'a'].map(id => exporter.syncMeeting(id)))
  expect(readdirSync(join(vault, 'Meetings'))).toHaveLength(3)
  expect(read('Meetings/2026-03-04 Plan.md')).toBe('my agenda')
  const entry = (n: number) => `- [[2026-03-04 Plan (${n})|Plan]] — 2026-03-04 · 3:05\n`
  expect(read('People/Dana.md')).toBe(`Likes tea\n\n## Tavrine Meetings\n\n${entry(3)}${entry(2)}`)
  expect(statSync(join(vault, 'People/Dana.md')).mode & 0o777).toBe(0o600)
})

test('a note follows its meeting until the user edits it; then news goes into a note beside it', async () => {
  const data = meeting('a')
  const { userData, vault, exporter, read } = open(data)
  const [first, second] = ['Meetings/2026-03-04 Plan.md', 'Meetings/2026-03-04 Plan (2).md']
  async function exportWith(summary: string): Promise<number> {
    data.summary = summary
    await exporter.syncMeeting('a')
    return readdirSync(join(vault, 'Meetings')).length
  }
  await exportWith('Draft.')
  expect(await exportWith('Final.')).toBe(1)
  expect(read(first)).toContain('Final.')

  const edited = `${read(first)}Call Dana back.\n`
  writeFileSync(join(vault, first), edited)
  expect(await exportWith('Final.')).toBe(1)
  expect(await exportWith('Revised.')).toBe(2)
  // as on another computer that shares the vault
  rmSync(join(userData, 'exported-notes'), { recursive: true })
  expect(await exportWith('Revised.')).toBe(2)
  expect(await exportWith('Revised again.')).toBe(2)
  expect(read(first)).toBe(edited)
  expect(read(second)).toContain('Revised again.')
})

test('an automatic title takes the note and its links along; an edited note and a renamed meeting keep theirs', async () => {
  const data = meeting('a', { title: 'Meeting [1]', title_source: 'auto' })
  const { vault, exporter, read } = open(data)
  async function notesAfter(title: string, title_source: 'auto' | 'user' = 'auto') {
    Object.assign(data.metadata, { title, title_source })
    await exporter.syncMeeting('a')
    return readdirSync(join(vault, 'Meetings')).map(name => name.slice(11, -3))
  }
  expect(await notesAfter('Meeting [1]')).toEqual(['Meeting 1'])
  const person = join(vault, 'People/Dana.md')
  writeFileSync(person, `${read('People/Dana.md')}See [[2026-03-04 Meeting 1|here]].\n`)
  expect(await notesAfter('Sprint #12 [draft]')).toEqual(['Sprint 12 draft'])
  const links = '- [[2026-03-04 Sprint 12 draft|Sprint #12 (draft)]] — 2026-03-04 · 3:05\n'
  expect(read('People/Dana.md')).toBe(
    `# Dana\n\n## Tavrine Meetings\n\n${links}See [[2026-03-04 Sprint 12 draft|here]].\n`,
  )
  expect(await notesAfter('Budget', 'user')).toEqual(['Budget', 'Sprint 12 draft'])
  writeFileSync(join(vault, 'Meetings/2026-03-04 Budget.md'), 'mine now')
  expect(await notesAfter('Costs')).toEqual(['Budget', 'Costs', 'Sprint 12 draft'])
})

test.each(['../../etc: "x" #1', 'true', 'a\n---\nmeeting_id: b', '[1, {2}]\u2028', '議'.repeat(90)])(
  'the title %j stays in the folder and reads back from the header',
  async title => {
    const { vault, exporter, read } = open(meeting('a', { title, speakers: speakers('Me', '../Dana, Jr.') }))
    await exporter.syncMeeting('a')
    await exporter.syncMeeting('a')
    const names = readdirSync(join(vault, 'Meetings'))
    expect(names).toHaveLength(1)
    expect(parse(read(`Meetings/${names[0]}`).split(/^---\n/m)[1]!)).toMatchObject({
      title,
      attendees: ['../Dana, Jr.'],
      time: '09:05',
    })
    expect(readdirSync(join(vault, 'People'))).toEqual(['..Dana, Jr..md'])
  },
)

test('a vault that vanished is not made again', async () => {
  const { vault, exporter } = open(meeting('a'))
  rmSync(vault, { recursive: true })
  expect(await exporter.syncMeeting('a')).toMatchObject({ synced: false, reason: 'not connected' })
  await expect(exporter.syncAll()).rejects.toThrow('The vault folder was not found.')
  expect(existsSync(vault)).toBe(false)
})

test.each([
  ['Testing 123', false],
  ['Can you hear me?', false],
  ['Hello... testing', false],
  ['Design contest', true],
])('%s is exported: %s', (title, isEligible) => {
  expect(isExportEligible({ title, duration_seconds: 180 }, 180)).toBe(isEligible)
})

test.each([
  ['Sync with Dana Lee', ['Dana Lee']],
  ['Dana - Mira', ['Dana']],
  ['Mira & Ken', ['Ken']],
  ['Team Mira', []],
])('without named speakers, the attendees of %s are %j', (title, attendees) => {
  const found = inferAttendees(speakers('Me', 'Speaker 2', 'Guest'), title, owner)
  expect(found).toMatchObject({ attendees, needsSpeakers: attendees.length === 0 })
})

test('notes keep their sections, owners and depth', () => {
  const bullets = [
    { kind: 'action', ownerId: 1, speakerId: null, text: 'Send it' },
    { kind: 'point', depth: 1, speakerId: 7, emoji: '💡', text: 'Why' },
  ]
  const notes = {
    headline: 'Launch',
    sections: [
      { title: 'Next', bullets },
      { title: 'Empty', bullets: [] },
    ],
  }
  expect(renderNotesMarkdown(notes as MeetingNotes, speakers('Me', 'Dana'))).toBe(
    'Launch\n\n### Next\n\n- [ ] **Dana:** Send it\n  - **Speaker 7** 💡 Why',
  )
})
