/*
 * Exercises saving, listing, editing and deleting meetings against real folders. A meeting lives
 * in two places: its folder, with metadata that names its id and owner, and a row in the index of
 * its account. Many tests damage, move or remove one of the two and then expect the other to make
 * up for it. The tests act as the account "anna" unless they switch with setLibraryUser, and a
 * switch changes which index is read and written from then on.
 */
import { cp, mkdtemp, readdir, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import type { MeetingEventKind, MeetingMetadata, Utterance } from '../../common/meeting.ts'
import { type Library, openLibrary } from '../../tests/support/library.ts'

let profile: string
/**
 * Some tests open a second library in here, so the helpers below read this variable when they are
 * called.
 */
let library: Library
beforeEach(async () => {
  for (const name of ['log', 'warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {})
  profile = await mkdtemp(join(tmpdir(), 'tavrine-'))
  library = openLibrary(profile)
})

const START = '2026-03-01T09:30:00.000Z'

function line(fields: Partial<Utterance> = {}): Utterance {
  const spoken = { text: 'Good morning', start: 0, end: 2, language: 'en', confidence: 0.9, words: [] }
  return { id: 'a', speaker_id: 0, channel: 0, is_final: true, ...spoken, ...fields }
}

function metadata(fields: Partial<MeetingMetadata> = {}): MeetingMetadata {
  const speakers = [
    { id: 0, label: 'Me' },
    { id: 1, label: 'Speaker 2' },
  ]
  const found = { duration_seconds: 60, languages_detected: ['en'], speakers }
  return { meeting_id: 'm1', title: 'Harbour', date: START, ...found, ...fields }
}

/**
 * Returns the folder of the meeting. The default date is the same for each call, so meetings saved
 * this way compete for one folder name.
 */
const save = (id: string, fields?: Partial<MeetingMetadata>, lines = [line()]) =>
  library.recordings.saveMeeting(id, metadata({ meeting_id: id, ...fields }), lines)

const readJson = async (folder: string, name: string) =>
  JSON.parse(await readFile(join(folder, name), 'utf8'))
const listed = async () => (await library.recordings.getMeetingsList()).map(({ id }) => id)

describe('a saved meeting', () => {
  test('is a folder of plain files, with what was written while it ran', async () => {
    const { recordings } = library
    const events: Array<[MeetingEventKind, string]> = []
    // A listener that throws must neither fail the save nor keep the next listener from hearing of
    // it.
    recordings.subscribeMeetingEvents(() => {
      throw new Error('a listener of its own')
    })
    recordings.subscribeMeetingEvents((...event) => events.push(event))
    // Marks the meeting as running, so that chat and notes are accepted before it has a folder.
    library.active.begin('m1')
    await recordings.saveChat('m1', [{ role: 'user', content: 'Who?' }])
    const notes = { version: 1, sections: [] } as never
    await recordings.saveNotes('m1', notes)
    const audioBytes = Buffer.from('OggS and sound')
    // The second line isn't final: it is stored in transcript.json but left out of the readable
    // text.
    const lines = [line(), line({ id: 'b', speaker_id: 3, text: 'And', is_final: false, translation: 'と' })]
    const folder = await recordings.saveMeeting('m1', metadata(), lines, { audioBytes })

    expect((await readdir(folder)).sort()).toEqual(
      ['audio.ogg', 'chat.json', 'metadata.json', 'notes.json', 'summary.md'].concat(
        ['json', 'srt', 'txt'].map(ending => `transcript.${ending}`),
      ),
    )
    expect(await readFile(join(folder, 'transcript.txt'), 'utf8')).toBe('[00:00:00] Me: Good morning')
    const transcript = await readFile(join(folder, 'transcript.json'), 'utf8')
    expect(transcript).toBe(JSON.stringify(JSON.parse(transcript), null, 2))
    // Neither "id" nor "is_final" is stored, and the order of the keys is part of the check.
    expect(Object.keys(JSON.parse(transcript).utterances[1])).toEqual([
      'speaker_id',
      'channel',
      'text',
      'start',
      'end',
      'language',
      'confidence',
      'words',
      'translation',
    ])
    // Chat and notes written while the meeting ran caused no event of their own.
    expect(events).toEqual([['saved', 'm1']])
    expect(await recordings.loadChat('m1')).toEqual([{ role: 'user', content: 'Who?' }])
    expect(await recordings.getMeetingData('m1')).toMatchObject({
      metadata: metadata(),
      audio_path: join(folder, 'audio.ogg'),
      video_path: null,
      summary: '# Meeting Summary\n\n_Generating summary..._\n',
      notes,
    })
  })

  test('leaves nothing behind when an answer or notes come after it was deleted', async () => {
    const { recordings, userData } = library
    await save('m1')
    await recordings.deleteMeeting('m1')
    await expect(recordings.saveChat('m1', [{ role: 'user', content: 'Who?' }])).rejects.toThrow('not found')
    await expect(recordings.saveNotes('m1', { version: 1, sections: [] } as never)).rejects.toThrow(
      'not found',
    )
    // Refusing isn't enough: a late write must not be parked as a partial file for a meeting that
    // is gone.
    expect(await readdir(userData)).not.toContain('partial-chats')
    expect(await readdir(userData)).not.toContain('partial-notes')
  })

  test('never shares a folder with one of the same minute, and keeps its own when saved again', async () => {
    // Started together with the same date, so the three would pick the same name if choosing a
    // folder and claiming it could interleave.
    const folders = await Promise.all(['m1', 'm2', 'm3'].map(id => save(id, { title: id })))
    expect(new Set(folders).size).toBe(3)
    await library.recordings.cloud.setContentKey('m2', 'key')
    // A new date and a title of 1500 characters must not move the meeting; its folder was settled
    // by the first save.
    expect(await save('m2', { title: '再び '.repeat(500), date: '2026-03-01T09:31:00.000Z' })).toBe(
      folders[1],
    )
    expect((await listed()).sort()).toEqual(['m1', 'm2', 'm3'])
    // The second save didn't pass the key, so it has to be carried over from the metadata on disk.
    expect((await readJson(folders[1]!, 'metadata.json')).content_key).toBe('key')
  })

  test('has an id that leads nowhere else', async () => {
    // Ids become parts of paths, so separators, dots, an empty id and one of 129 characters are
    // refused.
    for (const id of ['', '../m1', 'a/b', 'a.b', 'x'.repeat(129), undefined as never]) {
      await expect(save(id)).rejects.toThrow('invalid meeting id')
      await expect(library.recordings.saveChat(id, [])).rejects.toThrow('invalid meeting id')
      // Reading answers a bad id with an empty chat, whereas writing throws.
      expect(await library.recordings.loadChat(id)).toEqual([])
    }
    expect(await readdir(profile, { recursive: true })).not.toContain('Tavrine/m1')
  })

  test('belongs to the account that recorded it', async () => {
    const { recordings } = library
    // Settles the owner as anna before the account changes; the save under bert must still go to
    // her list.
    await recordings.unfinished.beginPartialTranscript('m1', START)
    recordings.setLibraryUser('bert')
    await save('m1')
    expect(await listed()).toEqual([])
    recordings.setLibraryUser('anna')
    expect(await listed()).toEqual(['m1'])
    await recordings.unfinished.discardPartialTranscript('m1')
  })

  test('is listed newest first, whatever an older build left out of the list', async () => {
    await save('m1', { date: '2026-01-01T10:00:00Z', speakers: [{ id: 1, label: 'Anna' }] })
    await save('m2', { date: '2026-03-01T10:00:00Z' })
    await save('m3', { date: '2026-02-01T10:00:00Z', origin: 'uploaded', created_at: '2026-04-01T10:00:00Z' })
    const index = join(library.userData, 'meetings-index-anna.json')
    const rows = JSON.parse(await readFile(index, 'utf8'))
    // Makes the rows look like those of an older build, so the values have to come from the
    // metadata.
    for (const row of rows) for (const key of ['participants', 'created_at']) delete row[key]
    await writeFile(index, JSON.stringify(rows))
    // The order follows the date of the meeting: m3 was added last, in April, yet stands second.
    // "Speaker 2" is a generic label and doesn't count as a participant.
    expect(await library.recordings.getMeetingsList()).toMatchObject([
      { id: 'm2', participants: ['Me'], created_at: '2026-03-01T10:00:00Z' },
      { id: 'm3', created_at: '2026-04-01T10:00:00Z' },
      { id: 'm1', participants: ['Anna'] },
    ])
  })
})

describe('a folder that the user touched', () => {
  test('is found again after it was renamed', async () => {
    const folder = await save('m1')
    // A second meeting makes sure that the search goes by id and doesn't just take the only folder
    // there is.
    await save('m2')
    const renamed = join(dirname(folder), 'Harbour talk')
    await rename(folder, renamed)
    expect((await library.recordings.getMeetingData('m1'))?.metadata.title).toBe('Harbour')
    // The lookup before has also put the new path into the list.
    expect(await library.recordings.getMeetingFolderPath('m1')).toBe(renamed)
  })

  test('is found again after all of them moved to another save folder', async () => {
    for (const id of ['m1', 'm2']) await save(id)
    const moved = join(profile, 'Besprechungen')
    await rename(library.saveFolder, moved)
    // The setting still names the old place, so there is nowhere to find the meeting yet.
    expect(await library.recordings.getMeetingData('m1')).toBeNull()
    library.settings.defaultSavePath = moved
    await save('m3')
    for (const id of ['m1', 'm2', 'm3'])
      expect(dirname((await library.recordings.meetingFolder(id)) ?? '')).toBe(moved)
  })

  test('makes no second meeting when it was copied', async () => {
    const folder = await save('m1')
    await cp(folder, `${folder} (copy)`, { recursive: true })
    // With the index unreadable, two folders claim m1; one row may result, and it has to point to
    // the original.
    await writeFile(join(library.userData, 'meetings-index-anna.json'), 'damaged')
    expect(await library.recordings.getMeetingsList()).toMatchObject([{ id: 'm1', folder_path: folder }])
  })

  test('can be deleted by hand, and then from the list', async () => {
    await rm(await save('m1'), { recursive: true })
    const { recordings } = library
    expect(await recordings.getMeetingData('m1')).toBeNull()
    await expect(recordings.updateSummary('m1', 'text')).rejects.toThrow('Meeting not found.')
    // The failed edit must not create the folder again.
    expect(await readdir(library.saveFolder)).toEqual([])
    // Deleting has to work without a folder, or the row could never be removed.
    await recordings.deleteMeeting('m1')
    expect(await listed()).toEqual([])
  })
})

describe('the list', () => {
  const index = (user = 'anna') => join(library.userData, `meetings-index-${user}.json`)

  test('is mended from its last copy and from the folders, without what is gone or belongs to others', async () => {
    library.recordings.setLibraryUser('bert')
    await save('bert-1')
    library.recordings.setLibraryUser('anna')
    for (const id of ['m1', 'm2', 'm3', 'm4']) await save(id)
    // of an older build, and renamed since
    const folder = (await library.recordings.getMeetingFolderPath('m2')) ?? ''
    // Without an owner in its metadata, the folder doesn't say whose it is; only the row in the
    // copy ties m2 to anna.
    const { owner: _, ...older } = await readJson(folder, 'metadata.json')
    await writeFile(join(folder, 'metadata.json'), JSON.stringify(older))
    await rename(folder, join(dirname(folder), 'Harbour talk'))
    // the copy is one change behind: it has m1 still, and m4 not yet
    await library.recordings.deleteMeeting('m1')
    const copy = JSON.parse(await readFile(`${index()}.bak`, 'utf8'))
    // as after the deletion of that account
    await rm(index('bert'))
    // With m4 taken out of the copy, only its folder can bring it back. From the copy come m2 and
    // m3, while m1 has to drop out because its folder was deleted.
    await writeFile(`${index()}.bak`, JSON.stringify(copy.filter(({ id }: { id: string }) => id !== 'm4')))
    await writeFile(index(), '{"not": "a list"}')
    // Two reads at once must not mend the list twice or see it half done.
    const [first, second] = await Promise.all([listed(), listed()])
    expect(first.toSorted()).toEqual(['m2', 'm3', 'm4'])
    expect(second).toEqual(first)
    const kept = (await readdir(library.userData)).filter(name => name.includes('.corrupt-'))
    // The damaged file is set aside with its content unchanged, not overwritten.
    expect(await readFile(join(library.userData, kept[0]!), 'utf8')).toBe('{"not": "a list"}')
  })

  test('comes back from the folders after it was lost, only for the account that they name', async () => {
    library.recordings.setLibraryUser('anna', 'anna@tavrine.example')
    const folder = await save('m1')
    // Takes away the index and its copy together, so that only the folders are left to tell what
    // there was.
    await rm(library.userData, { recursive: true })
    // Ownership goes by the user id or by the mail address, whatever its case: an account made
    // anew with the same address gets the meeting, while nobody signed in gets nothing.
    for (const [user, address, meetings] of [
      ['bert', 'bert@tavrine.example', []],
      [null, null, []],
      ['anna', null, ['m1']],
      ['made-anew', 'Anna@tavrine.example', ['m1']],
    ] as const) {
      library.recordings.setLibraryUser(user, address)
      expect(await listed()).toEqual(meetings)
    }
    // another account's meeting of the same time gets a folder of its own
    library.recordings.setLibraryUser('bert')
    // The id and the time are the same as anna's, so only the owner keeps bert out of her folder.
    expect(await library.recordings.cloud.materializeCloudMeeting({ id: 'm1', date: START })).not.toBe(folder)
  })

  test('comes back from a folder that only another account still saves to', async () => {
    for (const [user, id] of [
      ['bert', 'b1'],
      ['anna', 'a1'],
    ] as const) {
      library.recordings.setLibraryUser(user)
      await save(id)
    }
    for (const path of [index('bert'), `${index('bert')}.bak`]) await rm(path, { force: true })
    // Bert's setting now points to a place without meetings, so b1 can only be found in the folder
    // that anna still uses.
    library.settings.defaultSavePath = `${profile}/of-bert`
    library.recordings.setLibraryUser('bert')
    expect(await listed()).toEqual(['b1'])
  })

  test('gains what its account has in a save folder that the user chooses, and nothing by itself', async () => {
    for (const [user, ids] of [
      ['bert', ['b1']],
      ['anna', ['m1', 'm2']],
    ] as const) {
      library.recordings.setLibraryUser(user, `${user}@tavrine.example`)
      for (const id of ids) await save(id)
    }
    const earlier = library.saveFolder
    library = openLibrary(join(profile, 'new'))
    const told: string[] = []
    library.recordings.subscribeMeetingEvents((...event) => told.push(event.join(' ')))
    // Another user id with the same address in other case, as after an account was made anew.
    library.recordings.setLibraryUser('made-anew', 'Anna@tavrine.example')
    await save('m3')
    library.settings.defaultSavePath = earlier
    await library.recordings.takeFoundIn()
    expect((await listed()).sort()).toEqual(['m1', 'm2', 'm3'])
    // Meetings that were found are announced as materialized. Bert's b1 lies in the same folder
    // but is neither listed nor announced.
    expect(told.sort()).toEqual(['materialized m1', 'materialized m2', 'saved m3'])

    // The copy is made outside first, because a folder can't be copied into itself.
    await cp(earlier, join(profile, 'Backup'), { recursive: true })
    await rename(join(profile, 'Backup'), join(earlier, 'Backup'))
    await library.trash.moveToTrash(['m1'])
    await library.recordings.deleteMeeting('m2')
    library = openLibrary(join(profile, 'new'), 'made-anew')
    library.recordings.setLibraryUser('made-anew', 'Anna@tavrine.example')
    library.settings.defaultSavePath = earlier
    // Opening the library with that save folder adds nothing; only the explicit call below does.
    expect(await listed()).toEqual(['m3'])
    await library.recordings.takeFoundIn()
    // The copy in Backup brings m2 back, since it was merely deleted. m1 has a copy there too, but
    // stays out while it is in the trash.
    expect((await listed()).sort()).toEqual(['m2', 'm3'])
  })

  test('gains a copied folder whatever is in it, but no id that leads elsewhere', async () => {
    const { recordings } = library
    recordings.setLibraryUser('anna', 'anna@tavrine.example')
    const folder = await save('m1')
    const metadata = await readJson(folder, 'metadata.json')
    // The first has an id that is a path and the last belongs to another account, so neither is
    // listed. The other two have fields of the wrong type and must be taken in with those
    // repaired.
    for (const [i, fields] of [
      { meeting_id: '../settings' },
      { meeting_id: 'm2', title: 2026, languages_detected: 'en' },
      { meeting_id: 'm3', title: null, languages_detected: [null, 'ja'], speakers: [null, 'Anna'] },
      { meeting_id: 'm4', owner: { user_id: 'bert', email: 5 } },
    ].entries()) {
      await cp(folder, `${folder}-copy-${i}`, { recursive: true })
      await writeFile(
        join(`${folder}-copy-${i}`, 'metadata.json'),
        JSON.stringify({ ...metadata, ...fields }),
      )
    }
    await recordings.takeFoundIn()
    // A number as title becomes text, a missing one gets a default, and of the languages only
    // texts in an array remain.
    const known = [
      { id: 'm1', title: 'Harbour' },
      { id: 'm2', title: '2026', languages_detected: [] },
      { id: 'm3', title: 'Untitled Meeting', languages_detected: ['ja'] },
    ]
    const sorted = async () => (await recordings.getMeetingsList()).toSorted((a, b) => (a.id < b.id ? -1 : 1))
    expect(await sorted()).toMatchObject(known)
    expect((await recordings.getMeetingData('m3'))?.metadata).toMatchObject({
      title: 'Untitled Meeting',
      speakers: [],
    })

    // as an earlier version has listed them
    const [row, ...rows] = await sorted()
    // The same rules hold for rows read from the index: the one with a path as id is dropped, and
    // the title 7 becomes "7".
    await writeFile(index(), JSON.stringify([{ ...row, id: '../settings' }, { ...row, title: 7 }, ...rows]))
    expect(await sorted()).toMatchObject([{ id: 'm1', title: '7' }, ...known.slice(1)])
  })

  test('keeps its meetings while their disk is away', async () => {
    await save('m1')
    await save('m2')
    // Plays a disconnected disk: the whole save folder is missing, not just one meeting in it.
    await rename(library.saveFolder, `${profile}/away`)
    await writeFile(index(), '')
    // The empty index counts as damaged, and its copy is one save behind, so it has m1 only. m2
    // can't be found while its folder is away.
    expect(await listed()).toEqual(['m1'])
    expect(await library.recordings.getMeetingData('m1')).toBeNull()
    // The message differs from the one for a missing meeting, so the user doesn't take it for
    // lost.
    await expect(library.recordings.updateMeetingTitle('m1', 'New')).rejects.toThrow('Connect its disk')
    await rename(`${profile}/away`, library.saveFolder)
    expect((await library.recordings.getMeetingData('m1'))?.metadata.title).toBe('Harbour')
  })

  test('of an older build goes to the first account that has none', async () => {
    await save('m1')
    await rename(index(), join(library.userData, 'meetings-index.json'))
    await rm(`${index()}.bak`, { force: true })
    library.recordings.setLibraryUser(null)
    // Without an account the old list is neither shown nor used up.
    expect(await listed()).toEqual([])
    // The order matters: bert takes the old list over, carl comes too late, and bert still has it
    // afterwards.
    for (const [user, meetings] of [
      ['bert', ['m1']],
      ['carl', []],
      ['bert', ['m1']],
    ] as const) {
      library.recordings.setLibraryUser(user)
      expect(await listed()).toEqual(meetings)
    }
  })
})

describe('an edit', () => {
  test('loses no other edit of the same moment', async () => {
    const folder = await save('m1')
    const { recordings } = library
    const lines = [line({ text: 'New', speaker_id: 1 })]
    // Each of these changes the metadata. If they read the file at the same time, the last to
    // write would undo the others.
    await Promise.all([
      recordings.updateMeetingTitle('m1', 'Pier'),
      recordings.updateTranscript('m1', lines, [{ id: 1, label: 'Speaker 1' }], { rediarized: true }),
      recordings.updateSpeakerLabel('m1', 1, 'Anna', 'person:anna'),
      recordings.cloud.setSyncedAt('m1', START, {}),
    ])
    // The edits take effect in the order of the calls: the transcript brings the label "Speaker
    // 1", and the rename then turns it into Anna.
    const speakers = [{ id: 1, label: 'Anna', entityId: 'person:anna' }]
    const stored = { title: 'Pier', title_source: 'user', rediarized: true, synced_at: START, speakers }
    expect(await readJson(folder, 'metadata.json')).toMatchObject(stored)
    expect(await readJson(folder, 'transcript.json')).toMatchObject({
      speakers,
      utterances: [{ text: 'New' }],
    })
    expect(await recordings.getMeetingsList()).toMatchObject([
      { title: 'Pier', participants: ['Anna'], speaker_count: 1 },
    ])
  })

  test('of a speaker reaches the text at once, and keeps no link to who had the earlier name', async () => {
    const folder = await save('m1')
    const linked = async (...change: [label: string, entityId?: string | null]) => {
      await library.recordings.updateSpeakerLabel('m1', 0, ...change)
      const files = await Promise.all(
        ['metadata.json', 'transcript.json'].map(name => readJson(folder, name)),
      )
      // Returns the link from both files, because the speakers are stored twice and must agree.
      return files.map(file => file.speakers[0].entityId)
    }
    expect(await linked('Anna', 'person:anna')).toEqual(['person:anna', 'person:anna'])
    // A rename that names no person has to clear the link, or the new name would still point to
    // Anna.
    expect(await linked('Åsa')).toEqual([undefined, undefined])
    expect(await readFile(join(folder, 'transcript.txt'), 'utf8')).toContain('Åsa:')
    // The subtitles still have the first label at this point; a rename brings only the text up to
    // date at once.
    expect(await readFile(join(folder, 'transcript.srt'), 'utf8')).toContain('Me:')
  })

  // A phone's stated 3000 s is raised to 3600 because the lines run well past it. At 3597 the
  // lines are only 3 s over and the stated length stays, and for a desktop recording it stays in
  // both respects: 3000 despite lines up to 3600.
  test.each([
    ['mobile', 3000, 3600],
    ['mobile', 3597, 3597],
    ['desktop', 3000, 3000],
  ] as const)('of a %s recording of %i s with lines up to 3600 s says %i s', async (source, stated, real) => {
    await save('m1', { duration_seconds: stated })
    await library.recordings.updateTranscript('m1', [line({ end: 3600 })], [], { source })
    expect((await library.recordings.getMeetingsList())[0]?.duration_seconds).toBe(real)
  })

  test('keeps the transcript as it was before the first replacement', async () => {
    const folder = await save('m1')
    for (const text of ['Second', 'Third']) {
      // True in the second round as well, although the first copy must not be overwritten then.
      expect(await library.recordings.backupTranscript('m1')).toBe(true)
      await library.recordings.updateTranscript('m1', [line({ text })], [])
    }
    const kept = await readJson(folder, 'transcript.pre-reprocess.json')
    expect(kept.utterances[0].text).toBe('Good morning')
  })

  test('keeps what was changed in another program, also with a mark before the text', async () => {
    const folder = await save('m1')
    // A minute ahead, so that the file is clearly newer than what the library wrote, however
    // coarse the file times are.
    const [text, later] = [join(folder, 'transcript.txt'), new Date(Date.now() + 60_000)]
    await writeFile(text, 'Corrected by hand')
    await utimes(text, later, later)
    // JSON.parse fails on a leading byte order mark, so it has to be removed when the files are
    // read.
    for (const name of ['metadata.json', 'transcript.json'])
      await writeFile(join(folder, name), `\uFEFF${await readFile(join(folder, name), 'utf8')}`)
    // The first rename sets the hand-edited text aside. The second finds a text that the library
    // wrote itself, so just one copy may result.
    for (const label of ['Anna', 'Åsa']) await library.recordings.updateSpeakerLabel('m1', 0, label)
    expect(await readFile(text, 'utf8')).toContain('Åsa:')
    const copies = (await readdir(folder)).filter(name => name.startsWith('transcript.replaced-'))
    expect(await Promise.all(copies.map(name => readFile(join(folder, name), 'utf8')))).toEqual([
      'Corrected by hand',
    ])
  })

  test('leaves a damaged file for the user to mend', async () => {
    const folder = await save('m1')
    await save('m2')
    await writeFile(join(folder, 'metadata.json'), '{"title": "Harb')
    const { recordings } = library
    expect(await recordings.getMeetingData('m1')).toBeNull()
    await expect(recordings.updateMeetingTitle('m1', 'New')).rejects.toThrow('Meeting not found.')
    await expect(recordings.updateTranscript('m1', [line()], [])).rejects.toThrow('Meeting not found.')
    // Neither failed edit may write, since what is left of the file is all the user has to mend it
    // with.
    expect(await readFile(join(folder, 'metadata.json'), 'utf8')).toBe('{"title": "Harb')
    expect(await recordings.getMeetingData('m2')).not.toBeNull()
    // An unknown id is passed over quietly here, unlike the damaged meeting, which is listed but
    // can't be edited.
    await recordings.updateMeetingTitle('unknown', 'New')
  })
})

test('deleting a meeting spares the one that an older build put into the same folder', async () => {
  const folder = await save('m1')
  const row = (await library.recordings.getMeetingsList())[0]!
  // Adds a second row that points to m1's folder, whose metadata still names m1.
  await library.recordings.reattachMeeting({ ...row, id: 'm0' })
  // The folder names another meeting, so only the row of m0 may go.
  await library.recordings.deleteMeeting('m0')
  expect(await library.recordings.getMeetingData('m1')).not.toBeNull()
  await library.recordings.deleteMeeting('m1')
  // Now the id matches, and the folder is removed with its row.
  expect(await readdir(library.saveFolder)).not.toContain(basename(folder))
  expect(await listed()).toEqual([])
})
