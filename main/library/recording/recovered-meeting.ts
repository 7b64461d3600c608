import { open } from 'node:fs/promises'
import type { MeetingMetadata, MeetingSpeaker, StoredLine } from '../../../common/meeting.ts'
import { webmLengthMs } from '../../../common/sound/webm-duration.ts'
import { defaultSpeakerLabel } from '../../../common/speakers/speaker-labels.ts'
import { isRecord, parseJson } from '../../../common/values.ts'
import { mainText } from '../../texts/main-text.ts'
import type { JournalFacts } from './partial-transcripts.ts'

interface Journal extends Partial<JournalFacts> {
  lines: StoredLine[]
  speakers?: MeetingSpeaker[]
}

/**
 * Reads a running meeting's journal as far as it is sound: a crash may have torn its last record. Lines that were
 * `unfinished` at the crash count unless the journal has them.
 */
export async function readJournal(path: string, unfinished: StoredLine[]): Promise<Journal> {
  const file = await open(path).catch(() => null)
  if (!file) return { lines: [] }
  const lines = new Map<unknown, StoredLine>(unfinished.map(line => [line.id, line]))
  let meta: Omit<Journal, 'lines' | 'speakers'> = {}
  let speakers: MeetingSpeaker[] = []
  for await (const text of file.readLines()) {
    const record = parseJson(text)
    if (!isRecord(record)) continue
    if (record.type === 'meta') meta = record
    if (record.type === 'speakers' && Array.isArray(record.speakers)) speakers = record.speakers
    if (record.type !== 'utterance') continue
    const { type: _, ...line } = record
    lines.set(line.id ?? record, line as unknown as StoredLine)
  }
  const spoken = [...lines.values()].filter(line => typeof line.text === 'string' && line.text.trim())
  // a line that was corrected late stands late in the journal, but was said when it was said
  return { ...meta, speakers, lines: spoken.toSorted((a, b) => a.start - b.start) }
}

/** What a meeting is saved with when only a crash's leftovers tell of it. */
export function recoveredMetadata(
  meetingId: string,
  { startedAt, inPerson, lines, speakers = [] }: Journal,
  sound: Uint8Array | null,
  now: Date,
): MeetingMetadata {
  const firstWords = lines[0]?.text.split(' ').slice(0, 6).join(' ')
  const title = firstWords || mainText(sound ? 'recovery.recording' : 'recovery.untitled')
  const heard = new Set(lines.map(line => line.speaker_id))
  const named = new Map(
    speakers
      .filter(({ id, label }) => label !== defaultSpeakerLabel(id))
      .map(speaker => [speaker.id, speaker]),
  )
  const labelOf = (id: number) => (id === 0 && !inPerson ? 'Me' : defaultSpeakerLabel(id))
  const soundSeconds = ((sound && webmLengthMs(sound)) ?? 0) / 1000
  const languages = new Set(lines.map(line => line.language).filter(language => language !== undefined))
  languages.delete('')
  return {
    meeting_id: meetingId,
    title: mainText('recovery.prefix') + title,
    date: startedAt && Number.isFinite(Date.parse(startedAt)) ? startedAt : now.toISOString(),
    duration_seconds: Math.round(
      lines.reduce((latest, line) => Math.max(latest, line.end || 0), soundSeconds),
    ),
    languages_detected: languages.size ? [...languages] : ['en'],
    speakers: [...(heard.size ? heard : [0])].map(id => named.get(id) ?? { id, label: labelOf(id) }),
    ...(inPerson && { in_person: true }),
  }
}
