/**
 * A program that uses a library without pause until it is killed: one meeting after the other is recorded and
 * saved while others are edited, deleted and moved to the trash and back. It tells before and after each step,
 * so that whoever ends it knows what must be there.
 */
import { writeSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import type { MeetingMetadata, Utterance } from '../../common/meeting.ts'
import { openLibrary } from '../support/library.ts'

const WEBM = Buffer.from('1a45dfa3', 'hex')
const { recordings, temp, trash } = openLibrary(process.argv[2]!)

export type Step =
  | { step: 'ready' }
  | { step: 'recording' | 'saved' | 'trashing' | 'deleting'; id: string }
  | { step: 'slice' | 'line'; id: string; n: number }
  | { step: 'retitling' | 'retitled' | 'rewriting' | 'rewritten'; id: string; text: string }

function report(step: Step): void {
  writeSync(1, `${JSON.stringify(step)}\n`)
}

function random(below: number): number {
  return Math.floor(Math.random() * below)
}

function line(n: number, text = `line ${n}`): Utterance {
  const words = text.split(' ').map((word, i) => {
    const start = n + i / 10
    return {
      word,
      punctuated_word: word,
      start,
      end: start + 0.1,
      confidence: 1,
      speaker: n % 3,
      language: 'en',
      sp: true,
    }
  })
  const speaker_id = n % 3
  return {
    id: `l${n}`,
    speaker_id,
    channel: 1,
    text,
    start: n,
    end: n + 1,
    language: 'en',
    confidence: 1,
    is_final: true,
    words,
  }
}

/** Slices carry their number, so that a missing or doubled one shows. */
function slice(n: number): Buffer {
  const bytes = Buffer.alloc(4096, n % 251)
  WEBM.copy(bytes)
  bytes.writeUInt32LE(n, 4)
  return bytes
}

async function record(): Promise<void> {
  const id = recordings.generateMeetingId()
  // all of them begin in one minute and want one folder name
  const date = '2026-03-01T09:30:00.000Z'
  await recordings.unfinished.beginPartialTranscript(id, date)
  await temp.startTemp(id)
  const lines: Utterance[] = []
  const slices = 2 + random(12)
  for (let n = 0; n < slices; n++) {
    await temp.writeChunk(slice(n))
    report(n === 0 ? { step: 'recording', id } : { step: 'slice', id, n })
    recordings.unfinished.partials.writeLiveInterim(id, line(n, 'still speaking'))
    lines.push(line(n))
    await recordings.unfinished.partials.appendPartialUtterance(id, line(n))
    report({ step: 'line', id, n })
    await wait(random(4))
  }
  await temp.finalize()
  const metadata: MeetingMetadata = {
    meeting_id: id,
    title: 'Weekly',
    title_source: 'auto',
    date,
    duration_seconds: slices,
    languages_detected: ['en'],
    speakers: [0, 1, 2].map(each => ({ id: each, label: `Speaker ${each + 1}` })),
  }
  await recordings.saveMeeting(id, metadata, lines, { audioBytes: await temp.readTempAudioForSave(id) })
  report({ step: 'saved', id })
  await recordings.unfinished.discardPartialTranscript(id)
  await temp.discardTemp(id)
}

type Edit = (id: string, text: string) => Promise<unknown>

/** What a user does who reads over a meeting… */
const corrections: Edit[] = [
  async (id, text) => {
    report({ step: 'retitling', id, text })
    await recordings.updateMeetingTitle(id, text)
    report({ step: 'retitled', id, text })
  },
  async (id, text) => {
    report({ step: 'rewriting', id, text })
    const lines = Array.from({ length: 20 }, (_, n) => line(n, text))
    await recordings.updateTranscript(id, lines, [{ id: 0, label: text }], { rediarized: true })
    report({ step: 'rewritten', id, text })
  },
  (id, text) => recordings.updateSpeakerLabel(id, 0, text),
]

/** …while other services and another device change the same ones. */
const others: Edit[] = [
  (id, text) => recordings.updateSummary(id, `# ${text}\n`.repeat(200)),
  (id, text) => recordings.saveChat(id, [{ role: 'user', content: text }]),
  async id => {
    report({ step: 'trashing', id })
    const moved = await trash.moveToTrash([id])
    if (moved.length && random(3)) await trash.restore(id)
  },
  async id => {
    if (random(2)) return
    report({ step: 'deleting', id })
    await recordings.deleteMeeting(id)
  },
]

async function recordAll(): Promise<void> {
  for (;;) await record()
}

async function editAll(edits: Edit[]): Promise<void> {
  for (;;) {
    const meetings = await recordings.getMeetingsList()
    const meeting = meetings[random(meetings.length)]
    if (meeting) await edits[random(edits.length)]!(meeting.id, `text ${random(1e9)}`)
    else await wait(5)
  }
}

console.log = console.warn = () => {}
await recordings.unfinished.recoverOrphanedPartials()
await trash.list()
report({ step: 'ready' })
await Promise.all([recordAll(), editAll(corrections), editAll(others)])
