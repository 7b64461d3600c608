/*
 * Renders a meeting as the Markdown text of its note: a YAML header, then heading, summary, notes
 * and transcript. Day and time come from the caller instead of being worked out here, so a note
 * keeps its first ones on later exports. The exporter compares the rendered text and its hash with
 * the file to see whether the user has edited it, so any change to this output also changes what
 * counts as up to date. In the other direction, the meeting's id is read back from the header of a
 * note.
 */
import { formatClock } from '../../../common/clock.ts'
import type { MeetingData, MeetingNotes, MeetingSpeaker, NotesBullet } from '../../../common/meeting.ts'
import { titleIn } from '../../../common/meeting-title.ts'
import { defaultSpeakerLabel, labelIn } from '../../../common/speakers/speaker-labels.ts'
import { localizeSummaryJa, withoutTitle, withPicturesAsText } from '../../../common/summary/summary-text.ts'
import { formatTimestamp } from '../../../common/transcript/transcript-text.ts'
import { parseJson } from '../../../common/values.ts'
import { writtenSummary } from '../../library/meeting-folder.ts'
import { currentLanguage, mainText } from '../../texts/main-text.ts'
import type { AttendeeInfo } from './attendees.ts'

export function durationText(seconds: number): string {
  return formatClock(seconds) || '0:00'
}

/** A JSON string is a YAML scalar too, once the characters that YAML can't hold are escaped as well. */
function yamlScalar(text: string): string {
  const escaped = (character: string) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`
  return JSON.stringify(text).replace(/[\x7f-\x9f\u2028\u2029\ufeff\ufffe\uffff]/g, escaped)
}

/** Whose note it is; null for one that the user wrote. The notes app may have taken the quotes away. */
export function meetingIdOf(note: string): string | null {
  // With the m flag, ^ fits at every line, so the index check is what ties the header to the very
  // start of the note; a rule further down doesn't count.
  const header = /^---\r?\n(.*?)^---/ms.exec(note)
  const value = header?.index === 0 ? /^meeting_id: *(.+)/m.exec(header[1] ?? '')?.[1]?.trim() : null
  // A quoted id is parsed as JSON, and a bare one is taken as it stands, less any single quotes. A
  // bare number parses to a number, hence the String.
  return value ? String(parseJson(value) ?? value.replace(/^'|'$/g, '')) : null
}

export function noteTitle(title: string | undefined): string {
  return titleIn(currentLanguage(), title)
}

export function renderObsidianNote(
  data: MeetingData,
  people: AttendeeInfo,
  { day, time }: { day: string; time: string },
): string {
  const { meeting_id, duration_seconds, languages_detected, speakers = [] } = data.metadata
  const title = noteTitle(data.metadata.title)
  const duration = durationText(duration_seconds)
  const list = (texts: readonly string[] = []) => `[${texts.map(yamlScalar).join(', ')}]`
  // Time and duration are quoted because some YAML readers take a bare 10:30 for the number 630.
  const header = [
    '---',
    `title: ${yamlScalar(title)}`,
    `date: ${day}`,
    `time: ${yamlScalar(time)}`,
    `duration: ${yamlScalar(duration)}`,
    `attendees: ${list(people.attendees)}`,
    `participants: ${list(people.participants)}`,
    `languages: ${list(languages_detected)}`,
    'source: Tavrine',
    `meeting_id: ${yamlScalar(meeting_id)}`,
    'tags: [meeting, tavrine]',
    '---',
  ]
  // An empty text takes its heading away with it. The transcript doesn't go through here and keeps
  // its heading even without lines.
  const section = (heading: string, text: string) => (text ? [`## ${heading}`, text] : [])
  const paragraphs = [
    `# ${title}`,
    `**${day} ${time} · ${duration} · ${people.participants.join(', ') || mainText('obsidian.unknownParticipants')}**`,
    ...section(
      mainText('obsidian.summary'),
      localizeSummaryJa(withoutTitle(writtenSummary(data.summary) ?? ''), currentLanguage()).trim(),
    ),
    ...section(mainText('obsidian.notes'), renderNotesMarkdown(data.notes, speakers)),
    `## ${mainText('obsidian.transcript')}`,
    ...data.utterances
      .filter(({ text }) => text?.trim())
      .map(
        line =>
          `**${labelOf(line.speaker_id, speakers)}** \`[${formatTimestamp(line.start)}]\` ${line.text.trim()}`,
      ),
  ]
  // Applied to the joined body, so that pictures in the title, the notes and the transcript are
  // covered as well as those in the summary.
  return `${header.join('\n')}\n${withPicturesAsText(paragraphs.join('\n\n'))}\n`
}

export function renderNotesMarkdown(notes: MeetingNotes | null, speakers: readonly MeetingSpeaker[]): string {
  if (!Array.isArray(notes?.sections)) return ''
  const sections = notes.sections.flatMap(({ title, bullets }) => {
    const lines = (bullets ?? [])
      .filter(({ text }) => text?.trim())
      .map(bullet => bulletLine(bullet, speakers))
    // A section without any usable bullet vanishes, title included. A missing title leaves an
    // empty entry, which the filter below removes.
    return lines.length > 0 ? [title?.trim() && `### ${title.trim()}`, lines.join('\n')] : []
  })
  return [notes.headline?.trim(), ...sections].filter(Boolean).join('\n\n')
}

function bulletLine(bullet: NotesBullet, speakers: readonly MeetingSpeaker[]): string {
  const { kind, ownerId, speakerId, emoji } = bullet
  // An id wins over a written owner. The type is tested instead of the truth of the value, since 0
  // is a valid speaker id.
  const owner = typeof ownerId === 'number' ? labelOf(ownerId, speakers) : bullet.owner?.trim()
  const parts = [
    bullet.depth === 1 ? '  -' : '-',
    kind === 'action' && '[ ]',
    kind === 'action' && owner && `**${owner}:**`,
    typeof speakerId === 'number' && `**${labelOf(speakerId, speakers)}**`,
    emoji,
    bullet.text.trim(),
  ]
  return parts.filter(Boolean).join(' ')
}

function labelOf(id: number, speakers: readonly MeetingSpeaker[]): string {
  // An empty label falls back to the default too.
  const label = speakers.find(speaker => speaker.id === id)?.label || defaultSpeakerLabel(id)
  return labelIn(currentLanguage(), label)
}
