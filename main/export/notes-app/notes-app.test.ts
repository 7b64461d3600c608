import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import MarkdownIt from 'markdown-it'
import { expect, onTestFinished, test, vi } from 'vitest'
import { parse } from 'yaml'
import type { MeetingData, MeetingMetadata, MeetingNotes } from '../../../common/meeting.ts'
import { SUMMARY_PLACEHOLDER } from '../../../common/summary/summary-placeholder.ts'
import { AccountTracker } from '../../basics/account-scope.ts'
import { indexEntry } from '../../library/meeting-folder.ts'
import { inferAttendees, isExportEligible, ownerOf } from './attendees.ts'
import { renderNotesMarkdown } from './meeting-note.ts'
import { type ObsidianDeps, ObsidianExporter } from './obsidian-exporter.ts'
import { hashOf } from './written-notes.ts'

/**
 * Matches the label 'Mira', so she is a participant in the default meeting but gets no person
 * note.
 */
const owner = ownerOf('Mira Holt')
/**
 * Ids follow the position, so in the default meeting speaker 1 is Dana.
 */
const speakers = (...labels: string[]) => labels.map((label, id) => ({ id, label }))

function meeting(meeting_id: string, changes: Partial<MeetingMetadata> = {}): MeetingData {
  // Built from local parts, with months counted from 0, so the note says 2026-03-04 09:05 in
  // whatever time zone the tests run.
  const date = new Date(2026, 2, 4, 9, 5).toISOString()
  // 185 seconds lies just above the default minimum of 180 and reads as 3:05 in the note.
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
  const vault = mkdtempSync(join(tmpdir(), 'tavrine-notes-'))
  // `force` lets the cleanup pass when a test has already removed the vault itself.
  onTestFinished(() => rmSync(vault, { recursive: true, force: true }))
  // The other settings stay undefined, so the exporter falls back on its minimum of 180 seconds.
  const stored: Record<string, unknown> = { obsidianVaultPath: vault }
  const exporter = new ObsidianExporter({
    userData: join(vault, '.profile'),
    settings: { get: (key: string) => stored[key], set: async () => {} } as ObsidianDeps['settings'],
    recordings: {
      getMeetingData: async id => meetings.find(({ metadata }) => metadata.meeting_id === id) ?? null,
      // Rebuilt from the metadata at each call, so a title changed in between shows up in the list
      // too.
      getMeetingsList: async () => meetings.map(({ metadata }) => indexEntry(metadata, '')),
    },
    dialogs: { chooseFolder: async () => null },
    account: new AccountTracker().current,
    owner: async () => owner,
  })
  const read = (path: string) => readFileSync(join(vault, path), 'utf8')
  // Cuts the day with its space, 11 characters, and the ".md": '2026-03-04 Plan.md' becomes
  // 'Plan'.
  const notes = () => readdirSync(join(vault, 'Meetings')).map(name => name.slice(11, -3))
  return { vault, exporter, read, notes }
}

test('a meeting becomes a note, linked from its attendee but not from the user', async () => {
  // 179 seconds is one short of the minimum, which accounts for the one skipped.
  const { vault, exporter, read } = open(meeting('a'), meeting('short', { duration_seconds: 179 }))
  expect(await exporter.syncAll()).toEqual({ synced: 1, skipped: 1, people: ['Dana'], needsSpeakers: [] })
  // The header sits between two rules, so the third piece is the body. The line at 65 seconds is
  // stamped 00:01:05 and loses its outer spaces.
  expect(read('Meetings/2026-03-04 Plan.md').split('---\n')[2]).toBe(
    '# Plan\n\n**2026-03-04 09:05 · 3:05 · Mira, Dana**\n\n## Summary\n\nWe met.\n\n## Transcript\n\n**Dana** `[00:01:05]` Hello\n',
  )
  expect(readdirSync(join(vault, 'People'))).toEqual(['Dana.md'])
})

test('a picture in a summary is text, which no notes app loads', async () => {
  // The backslashes matter: after a single one the bang is already plain text, and putting another
  // before it would bring the picture to life. After two, the picture is real, and its address
  // comes from the definition of [b] at the end of the summary.
  const pictures = [
    '![a](https://a.b/?c)',
    '\\![a](https://a.b/?c)',
    '\\\\![a][b]',
    '![[a.png]]',
    '<img src="https://a.b/?c">',
    '<IMG\nsrc=https://a.b>',
  ]
  // Looks a little like pictures and tags, but has to come through letter for letter.
  const plain = 'Map<String, Date>, a != b, <https://a.b/?c=d>, [x](https://a.b)'
  const summary = `${pictures.join('\n\n')}\n\n${plain}\n\n[b]: https://a.b/d`
  const { exporter, read } = open({ ...meeting('a'), summary })
  await exporter.syncAll()
  const note = read('Meetings/2026-03-04 Plan.md')
  // With `html` on, a raw tag in the note would reach the output instead of being escaped.
  expect(new MarkdownIt({ html: true }).render(note)).not.toMatch(/<img/i)
  // Embeds with double brackets are unknown to this renderer, so the note itself is checked for
  // them.
  expect(note).not.toContain('![')
  expect(note).toContain(plain)
})

test("neither another meeting's note nor the user's own is overwritten, and no link is lost", async () => {
  const { vault, exporter, read } = open(meeting('a'), meeting('b'))
  for (const folder of ['Meetings', 'People']) mkdirSync(join(vault, folder))
  writeFileSync(join(vault, 'Meetings/2026-03-04 Plan.md'), 'my agenda')
  // The narrow mode is there to show that adding links keeps the permissions of the file.
  writeFileSync(join(vault, 'People/Dana.md'), 'Likes tea', { mode: 0o600 })
  // Started together, but the exporter's lock runs them one after another: the user's agenda holds
  // the plain name, so a gets (2) and b gets (3). The repeats must add neither a note nor a link.
  await Promise.all(['a', 'b', 'b', 'a'].map(id => exporter.syncMeeting(id)))
  expect(readdirSync(join(vault, 'Meetings'))).toHaveLength(3)
  expect(read('Meetings/2026-03-04 Plan.md')).toBe('my agenda')
  const entry = (n: number) => `- [[2026-03-04 Plan (${n})|Plan]] — 2026-03-04 · 3:05\n`
  // The later link stands first, below the user's own words.
  expect(read('People/Dana.md')).toBe(`Likes tea\n\n## Tavrine Meetings\n\n${entry(3)}${entry(2)}`)
  expect(statSync(join(vault, 'People/Dana.md')).mode & 0o777).toBe(0o600)
})

test('a note comes when its texts are written, and takes its title and all links along until the user edits it', async () => {
  const data = meeting('a', { title: 'Meeting [1]' })
  const { vault, exporter, read, notes } = open(data)
  const [summary, { text }] = [data.summary, data.utterances[0]!]
  Object.assign(data, { summary: SUMMARY_PLACEHOLDER })
  expect(await exporter.syncMeeting('a')).toMatchObject({ reason: 'not written' })
  // 3,500 characters of transcript without notes still have to wait, whereas the short transcript
  // of the other tests is exported with none.
  Object.assign(data, { summary, utterances: [{ ...data.utterances[0], text: text.repeat(500) }] })
  expect(await exporter.syncMeeting('a')).toMatchObject({ reason: 'not written' })
  // A section with neither title nor bullets also shows that the rendering copes with missing
  // fields.
  data.notes = { source: 'consolidated', sections: [{}] } as unknown as MeetingNotes
  await exporter.syncMeeting('a')
  expect(notes()).toEqual(['Meeting 1'])

  // One link by bare name and one with folder, heading and words of its own; the rename has to
  // reach both and keep the rest.
  writeFileSync(
    join(vault, 'Diary.md'),
    'See [[2026-03-04 Meeting 1]] and [[Meetings/2026-03-04 Meeting 1#Summary|it]].',
  )
  data.metadata.title = 'Sprint #12 [draft]'
  await exporter.syncMeeting('a')
  expect(notes()).toEqual(['Sprint 12 draft'])
  const name = '2026-03-04 Sprint 12 draft'
  expect(read('Diary.md')).toBe(`See [[${name}]] and [[Meetings/${name}#Summary|it]].`)
  // The file name drops the brackets, while the words of the link keep them as parentheses, since
  // square ones would end the link.
  expect(read('People/Dana.md')).toContain(`- [[${name}|Sprint #12 (draft)]] — 2026-03-04 · 3:05\n`)

  const edited = `${read(`Meetings/${name}.md`)}Call Dana back.\n`
  writeFileSync(join(vault, `Meetings/${name}.md`), edited)
  // The edited note is no longer renamed or rewritten, yet a new attendee still gets a link, to
  // the name that the file has kept.
  Object.assign(data.metadata, { title: 'Budget', speakers: speakers('Mira', 'Dana', 'Ken') })
  expect(await exporter.syncMeeting('a')).toMatchObject({ reason: 'left to the user' })
  expect([notes(), read(`Meetings/${name}.md`)]).toEqual([['Sprint 12 draft'], edited])
  expect(read('People/Ken.md')).toContain(`[[${name}|`)
})

test('a removed note comes back when the user asks for all, but not a moved or an edited one', async () => {
  const { vault, exporter, read, notes } = open(
    ...['a', 'b', 'c'].map(id => meeting(id, { title: `Plan ${id}` })),
  )
  await exporter.syncAll()
  const path = (id: string, folder = 'Meetings') => join(vault, folder, `2026-03-04 Plan ${id}.md`)
  const dana = read('People/Dana.md')
  rmSync(path('a'))
  mkdirSync(join(vault, 'Archive'))
  renameSync(path('b'), path('b', 'Archive'))
  writeFileSync(path('c'), 'Only mine')
  // Without `bringsBack` all three count as the user's: one removed, one moved, one edited.
  expect(await exporter.syncAll()).toMatchObject({ synced: 0 })
  expect(notes()).toEqual(['Plan c'])
  // Only the removed note is found nowhere in the vault. The moved one is recognised in Archive by
  // the meeting id in its header.
  expect(await exporter.syncAll({ bringsBack: true })).toMatchObject({ synced: 1, skipped: 2 })
  expect(notes().sort()).toEqual(['Plan a', 'Plan c'])
  // Dana's note already held the link to the restored note, so it must not gain a second one.
  expect([read('Meetings/2026-03-04 Plan c.md'), read('People/Dana.md')]).toEqual(['Only mine', dana])
})

test('the notes of people get a new title that leaves the name of the file as it is', async () => {
  // A question mark can't stand in the file name, so both titles lead to '2026-03-04 Plan' and
  // just the words of the link differ.
  const data = meeting('a', { title: 'Plan?' })
  const { exporter, read } = open(data)
  await exporter.syncMeeting('a')
  data.metadata.title = 'Plan'
  await exporter.syncMeeting('a')
  expect(read('People/Dana.md')).toContain('[[2026-03-04 Plan|Plan]]')
})

test('a note that an older version wrote follows its meeting until the user edits it', async () => {
  const data = ['a', 'b'].map(id => meeting(id, { title: `Plan ${id}` }))
  const { vault, exporter, read } = open(...data)
  const records = join(vault, '.profile', 'exported-notes')
  for (const folder of [records, join(vault, 'Meetings')]) mkdirSync(folder, { recursive: true })
  for (const id of ['a', 'b']) {
    const [name, text] = [`2026-03-04 Plan ${id}`, `---\nmeeting_id: "${id}"\n---\nAs it was written then\n`]
    // The record is a file named after the hash of id and note name, and it holds the hash of the
    // text as written. For b the file in the vault has one line more, so its hash no longer fits
    // and the note counts as edited.
    writeFileSync(join(records, hashOf(`${id}/${name}`)), hashOf(text))
    writeFileSync(join(vault, 'Meetings', `${name}.md`), id === 'a' ? text : `${text}Call Dana back.\n`)
  }
  expect(await exporter.syncAll()).toMatchObject({ synced: 1 })
  expect(read('Meetings/2026-03-04 Plan a.md')).toContain('We met.')
  expect(read('Meetings/2026-03-04 Plan b.md')).toContain('Call Dana back.')
})

test.each([
  ['with', true],
  ['without', false],
])(
  'two computers that share a vault %s its hidden folders keep each meeting once',
  async (_, isHiddenShared) => {
    const ids = Array.from({ length: 9 }, (_, i) => `m${i}`)
    // Titles repeat after five, so m0 and m5 are both 'Plan 0' and compete for one file name.
    const meetings = ids.map(id => meeting(id, { title: `Plan ${Number(id.slice(1)) % 5}` }))
    const { vault, exporter } = open(...meetings)
    const computers = ['Europe/Berlin', 'Asia/Tokyo', 'America/Los_Angeles']
    // Each computer works out its own local time for a meeting, and at times another day; that
    // must not lead to a second note.
    vi.stubEnv('TZ', computers[0])
    onTestFinished(() => void vi.unstubAllEnvs())
    const hidden = join(vault, '.tavrine')
    /** Starts the application on one of the computers. */
    async function start(computer: string) {
      vi.stubEnv('TZ', computer)
      const own = join(vault, `.of-${computer.replace('/', '-')}`)
      // Without shared hidden folders, a computer's own copy is put in place for its run and taken
      // away afterwards. On its first start there is none, so it meets the other's notes without
      // any records.
      if (!isHiddenShared && existsSync(own)) renameSync(own, hidden)
      await exporter.syncAll()
      if (!isHiddenShared) renameSync(hidden, own)
    }
    // Finds notes by the id in their header, wherever they were moved and whatever they are
    // called. More than one path for an id is a duplicate.
    const pathsById = () => {
      const paths = new Map<string, string[]>()
      for (const name of readdirSync(vault, { recursive: true, encoding: 'utf8' })) {
        if (name.startsWith('.') || !name.endsWith('.md')) continue
        const id = /^meeting_id: "(.+)"/m.exec(readFileSync(join(vault, name), 'utf8'))?.[1]
        if (id) paths.set(id, [...(paths.get(id) ?? []), join(vault, name)])
      }
      return paths
    }
    // Two computers have synced before the first change. The third joins during the steps, and
    // only where the hidden folders are shared.
    for (const computer of computers.slice(0, 2)) await start(computer)
    mkdirSync(join(vault, 'Archive'))
    const users = new Map<string, string | null>()
    for (let step = 0; step < 36; step++) {
      // 7 and 9 share no factor, so the 36 steps visit each of the nine meetings four times, in
      // the order m0, m7, m5, m3 and so on.
      const id = ids[(step * 7) % ids.length]!
      const [path = ''] = pathsById().get(id) ?? []
      const data = meetings[ids.indexOf(id)]!
      // some meetings only change in the application itself
      const kind = (step * 5 + Math.floor(step / 9)) % (ids.indexOf(id) % 3 ? 6 : 2)
      // Kinds 0 and 1 change the meeting in the application; 2 to 5 are the user's doing in the
      // vault: edit, move, rename and, after step 18, remove.
      if (kind === 0) data.metadata.title = `Budget ${step}`
      if (kind === 1) data.summary = `Revised ${step}.`
      if (path && kind === 2) writeFileSync(path, `${readFileSync(path, 'utf8')}Mine ${step}.\n`)
      if (path && kind === 3) renameSync(path, join(vault, 'Archive', basename(path)))
      if (path && kind === 4) renameSync(path, join(dirname(path), `Renamed ${step}.md`))
      if (path && kind === 5 && step > 18) rmSync(path)
      if (kind > 1) {
        // Looked up again, since the step may have moved, renamed or removed the file.
        const [path] = pathsById().get(id) ?? []
        // The text is noted before the sync, as what the user must find afterwards. Kind 5 does
        // nothing up to step 18, so it doesn't make an untouched note the user's.
        if (path && (kind < 5 || users.has(id))) users.set(id, readFileSync(path, 'utf8'))
        if (!path) users.set(id, null)
      }
      // a new computer can't know of removed notes when nothing tells it
      await start(computers[step % (isHiddenShared ? 3 : 2)]!)
      const paths = pathsById()
      for (const id of ids) {
        const texts = (paths.get(id) ?? []).map(path => readFileSync(path, 'utf8'))
        // A note that became the user's stays as it was left, or stays away if removed; any other
        // exists exactly once. This is checked for all meetings after each step, not just for the
        // one that changed.
        if (users.has(id)) expect(texts).toEqual(users.get(id) === null ? [] : [users.get(id)])
        else expect(texts).toHaveLength(1)
      }
    }
    // Makes sure that the series did remove a note and did leave some untouched, so that both
    // kinds of expectation were put to use.
    expect([...users.values()].filter(text => text === null).length).toBeGreaterThan(0)
    expect(users.size).toBeLessThan(ids.length)
  },
)

// A path, a word that YAML reads as a boolean, a forged header, a YAML list with a line separator,
// and 90 characters that take 270 bytes, more than many file systems allow in a name.
test.each(['../../etc: "x" #1', 'true', 'a\n---\nmeeting_id: b', '[1, {2}]\u2028', '議'.repeat(90)])(
  'the title %j stays in the folder and reads back from the header',
  async title => {
    const { vault, exporter, read } = open(meeting('a', { title, speakers: speakers('Me', '../Dana, Jr.') }))
    await exporter.syncMeeting('a')
    // The second run has to arrive at the same file name, or there would be two notes.
    await exporter.syncMeeting('a')
    const names = readdirSync(join(vault, 'Meetings'))
    expect(names).toHaveLength(1)
    expect(parse(read(`Meetings/${names[0]}`).split(/^---\n/m)[1]!)).toMatchObject({
      title,
      attendees: ['../Dana, Jr.'],
      time: '09:05',
    })
    // The slash is gone, so the name can't lead out of the People folder, and 'Me' gets no note.
    expect(readdirSync(join(vault, 'People'))).toEqual(['..Dana, Jr..md'])
  },
)

test('a vault that vanished is not made again', async () => {
  const { vault, exporter } = open(meeting('a'))
  rmSync(vault, { recursive: true })
  // One meeting reports the missing vault as a reason, whereas the export of all rejects, so that
  // a user who asked for it gets the message.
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
  // 180 of 180 seconds shows that the limit is included, which leaves the title to decide.
  expect(isExportEligible({ title, duration_seconds: 180 }, 180)).toBe(isEligible)
})

test.each([
  ['Sync with Dana Lee', ['Dana Lee']],
  ['Dana - Mira', ['Dana']],
  ['Mira & Ken', ['Ken']],
  ['Team Mira', []],
])('without named speakers, the attendees of %s are %j', (title, attendees) => {
  // None of these labels names a person, so the title has to supply the attendees.
  const found = inferAttendees(speakers('Me', 'Speaker 2', 'Guest'), title, owner)
  expect(found).toMatchObject({ attendees, needsSpeakers: attendees.length === 0 })
})

test('notes keep their sections, owners and depth', () => {
  // Speaker 7 isn't among the two labels, so the default counts on from the id and says Speaker 8.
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
    'Launch\n\n### Next\n\n- [ ] **Dana:** Send it\n  - **Speaker 8** 💡 Why',
  )
})
