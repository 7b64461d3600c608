import { expect, test } from 'vitest'
import type { MeetingData, MeetingNotes, NotesSection, StoredLine } from '../../../common/meeting.ts'
import type { AskChatModel } from '../meeting-request.ts'
import { NotesTranslator } from './notes-translator.ts'
import { TranscriptTranslator } from './transcript-translator.ts'

const account = () => ({ userId: 'u', email: null, signal: new AbortController().signal })

/** Translates into capitals; `meanwhile` runs while it thinks. */
function model(meanwhile: (batch: number) => void) {
  const batches: number[] = []
  const ask: AskChatModel = async ({ user }) => {
    const items: Array<{ id: string; text: string }> = JSON.parse(user.split('\nITEMS\n')[1]!)
    meanwhile(batches.push(items.length))
    return `Sure: \`\`\`json\n${JSON.stringify({ items: items.map(({ id, text }) => ({ id: Number(id) || id, text: text.toUpperCase() })) })}\`\`\``
  }
  return { ask, batches }
}

const topics = (count: number, name = 'topic'): NotesSection[] =>
  Array.from({ length: count }, (_, i) => ({ id: `${name}${i}`, title: name, bullets: [] }))

function notesTranslator(sections: NotesSection[], meanwhile: (batch: number) => void) {
  const disk = { notes: { version: 1, sections } as MeetingNotes }
  const { ask, batches } = model(meanwhile)
  const library = {
    loadNotes: async () => disk.notes,
    getMeetingData: async () => null,
    editNotes: async (_: string, edit: (notes: MeetingNotes) => MeetingNotes | null) => {
      disk.notes = edit(disk.notes) ?? disk.notes
    },
  }
  return { translator: new NotesTranslator({ ask, library, account }), disk, batches }
}

test('after a failed batch only the rest is asked for', async () => {
  const { translator, disk, batches } = notesTranslator(topics(130), batch => {
    if (batch === 2) throw new Error('refused')
  })
  await expect(translator.translate('m', 'ja')).rejects.toThrow('refused')
  expect(disk.notes.renderings).toBeUndefined()
  await translator.translate('m', 'ja-JP')
  expect(batches).toEqual([60, 60, 60, 10])
  expect(disk.notes.renderings?.ja?.every(({ title }) => title === 'TOPIC')).toBe(true)
})

test('what the model leaves out is asked for once more, and then stays as it is', async () => {
  const texts: string[][] = []
  const { disk } = notesTranslator(topics(3), () => {})
  const forgetful: AskChatModel = async ({ user }) => {
    const items: Array<{ id: string; text: string }> = JSON.parse(user.split('\nITEMS\n')[1]!)
    texts.push(items.map(({ id }) => id))
    return JSON.stringify({ [items[0]!.id]: 'THEMA' })
  }
  const library = {
    loadNotes: async () => disk.notes,
    getMeetingData: async () => null,
    editNotes: async () => {},
  }
  const { renderings } = await new NotesTranslator({ ask: forgetful, library, account }).translate('m', 'de')
  expect(texts).toEqual([
    ['1', '2', '3'],
    ['1', '2'],
  ])
  expect(renderings?.de?.map(({ title }) => title)).toEqual(['THEMA', 'THEMA', 'topic'])
})

test('Japanese notes can be had in English, and are not translated into Japanese', async () => {
  const { translator, disk, batches } = notesTranslator(topics(1), () => {})
  disk.notes = { ...disk.notes, primary_language: 'ja' }
  await translator.translate('m', 'ja')
  expect(batches).toEqual([])
  expect((await translator.translate('m', 'en')).renderings?.en?.[0]?.title).toBe('TOPIC')
})

test('a translation of live notes does not overwrite the final notes that came meanwhile', async () => {
  const final = { version: 1, source: 'consolidated', sections: topics(1, 'final') } as MeetingNotes
  const { translator, disk } = notesTranslator(topics(1), () => {
    disk.notes = final
  })
  expect((await translator.translate('m', 'ja', topics(1))).renderings?.ja?.[0]?.title).toBe('TOPIC')
  expect(disk.notes).toBe(final)
})

function transcriptTranslator(lines: Array<Partial<StoredLine>>, meanwhile = () => {}) {
  const disk = {
    lines: lines.map((line, start) => ({ speaker_id: 0, text: '', start, end: start, ...line })),
  }
  const { ask, batches } = model(meanwhile)
  const translator = new TranscriptTranslator({
    ask,
    account,
    library: {
      getMeetingData: async () =>
        ({ utterances: disk.lines, metadata: { speakers: [] } }) as unknown as MeetingData,
      withCorrectionLock: (_, work) => work(),
      updateTranscript: async (_, lines) => {
        disk.lines = [...lines]
        return true
      },
    },
  })
  return { translator, disk, batches, translations: () => disk.lines.map(({ translation }) => translation) }
}

test('a line corrected during the translation stays corrected, without the translation of its old words', async () => {
  const { translator, disk } = transcriptTranslator([{ text: 'one' }, { text: 'too' }], () => {
    disk.lines = disk.lines.with(1, { ...disk.lines[1]!, text: 'two' })
  })
  await translator.translate('m', 'en')
  expect(disk.lines.map(({ text, translation }) => [text, translation])).toEqual([
    ['one', 'ONE'],
    ['two', undefined],
  ])
})

test('a meeting in the language is its own translation, until another language is wanted', async () => {
  const english = { text: 'Hello.', language: 'en-US' }
  const { translator, batches, translations } = transcriptTranslator([english, english])
  await translator.translate('m', 'en')
  expect([batches, translations()]).toEqual([[], ['Hello.', 'Hello.']])
  await translator.translate('m', 'ja')
  expect([batches, translations()]).toEqual([[2], ['HELLO.', 'HELLO.']])

  const mixed = transcriptTranslator([
    english,
    { text: 'Okay, bis morgen.', language: 'en' },
    { text: 'はい', language: 'en' },
  ])
  await mixed.translator.translate('m', 'en')
  expect([mixed.batches, mixed.translations()]).toEqual([[3], ['HELLO.', 'OKAY, BIS MORGEN.', 'はい']])
  await mixed.translator.translate('m', 'en')
  expect(mixed.batches).toHaveLength(1)

  const unmarked = transcriptTranslator([{ text: 'はい' }, { text: 'Hello.' }])
  await unmarked.translator.translate('m', 'ja')
  expect([unmarked.batches, unmarked.translations()]).toEqual([[2], ['はい', 'HELLO.']])
})
