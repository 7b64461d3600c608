/*
 * Turns a meeting into an outline that doesn't depend on a file format: facts, sections of text
 * and tables, in the wording of the chosen language. The summary is localised first and then read
 * line by line, which separates its text from its tasks. The tasks form one table after the
 * summary's sections, and the transcript forms the last.
 */
import { formatClock } from '../../common/clock.ts'
import type { MinutesExportRequest } from '../../common/minutes.ts'
import { defaultSpeakerLabel, labelIn } from '../../common/speakers/speaker-labels.ts'
import { localizeSummaryJa } from '../../common/summary/summary-text.ts'

const TEXTS = {
  en: {
    minutes: 'Minutes',
    untitled: 'Meeting',
    date: 'Date',
    length: 'Length',
    attendees: 'Attendees',
    summary: 'Summary',
    actions: 'Action items',
    actionColumns: ['Task', 'Owner', 'Due'],
    transcript: 'Transcript',
    transcriptColumns: ['Time', 'Speaker', 'Text'],
    notice:
      'Made on this computer from the summary and transcript as they stand; nothing was rewritten or translated.',
  },
  ja: {
    minutes: '議事録',
    untitled: '会議',
    date: '日時',
    length: '所要時間',
    attendees: '出席者',
    summary: '要約',
    actions: 'アクションアイテム',
    actionColumns: ['内容', '担当', '期限'],
    transcript: '発言録',
    transcriptColumns: ['時刻', '発言者', '発言'],
    notice:
      'このコンピューター上で要約と文字起こしからそのまま作成しました。書き直しや翻訳は行っていません。',
  },
}

/** A heading with its paragraphs, or with a table. */
export type Section = { heading: string } & ({ lines: Line[] } | Table)
interface Line {
  text: string
  isBullet: boolean
}
export interface Table {
  columns: string[]
  rows: string[][]
  /**
   * An index into `columns`, from 0: the column with the long texts.
   */
  wideColumn: number
}

/** What every format shows. */
export interface Outline {
  lang: string
  kind: string
  title: string
  facts: Array<[label: string, value: string]>
  sections: Section[]
  notice: string
}

export function outlineOf({ meeting, lang }: MinutesExportRequest): Outline {
  const texts = TEXTS[lang]
  const labels = new Map(meeting.speakers.map(({ id, label }) => [id, labelIn(lang, label)]))
  // With `||`, an empty label is replaced by the default one, as is that of a speaker missing from
  // the list.
  const labelOf = (id: number) => labels.get(id) || labelIn(lang, defaultSpeakerLabel(id))
  // A date that can't be read doesn't throw here. It is found below by its NaN time and shown as
  // an empty text.
  const date = new Date(meeting.date)
  const { sections, actions } = readSummary(localizeSummaryJa(meeting.summary ?? '', lang), texts.summary)
  const said = meeting.utterances.map(line => [
    formatClock(line.start),
    labelOf(line.speaker_id),
    printable(line.text),
  ])
  return {
    lang,
    kind: texts.minutes,
    title: printable(meeting.title) || texts.untitled,
    facts: [
      [
        texts.date,
        Number.isNaN(date.getTime())
          ? ''
          : date.toLocaleString(lang, { dateStyle: 'long', timeStyle: 'short' }),
      ],
      [texts.length, formatClock(meeting.durationSec)],
      [texts.attendees, printable([...new Set(labels.values())].join(lang === 'ja' ? '、' : ', '))],
    ],
    sections: [
      ...sections,
      ...(actions.length > 0
        ? [{ heading: texts.actions, columns: texts.actionColumns, rows: actions, wideColumn: 0 }]
        : []),
      { heading: texts.transcript, columns: texts.transcriptColumns, rows: said, wideColumn: 2 },
    ],
    notice: texts.notice,
  }
}

/** Its check boxes become the rows of the action table. */
function readSummary(summary: string, firstHeading: string) {
  // Takes the lines that come before any heading. It is never popped below, so there is always a
  // section to add to, and the filter at the end drops it if it stayed empty.
  const sections = [{ heading: firstHeading, lines: [] as Line[] }]
  const actions: string[][] = []
  // Both conditions count: a longer summary that happens to contain these words is kept.
  const isPlaceholder = summary.length < 80 && /generating summary/i.test(summary)
  for (const line of isPlaceholder ? [] : summary.split('\n')) {
    // The check box must be tried before the plain bullet, else "- [ ] Call Ana" would become a
    // bullet with the text "[ ] Call Ana". Indentation is trimmed first, so nested items count
    // like outer ones.
    const [, mark = '', text = ''] =
      /^(#+ |[-*] \[[ x]\] |[-*] )?(.*)/.exec(printable(line).replaceAll('**', '')) ?? []
    // A first-level heading is left out, as the outline has a title already.
    if (!text || mark === '# ') continue
    if (mark.startsWith('#')) sections.push({ heading: text, lines: [] })
    else if (mark.includes('[')) {
      actions.push(actionRow(text))
      // the table has a heading of its own
      if (sections.length > 1 && sections.at(-1)?.lines.length === 0) sections.pop()
    } else sections.at(-1)?.lines.push({ text, isBullet: mark !== '' })
  }
  return { sections: sections.filter(({ lines }) => lines.length > 0), actions }
}

function actionRow(text: string): string[] {
  // Long dashes split everywhere, but a hyphen or "／" only before a label, so "Follow-up - draft -
  // Owner: Ana" gives "Follow-up - draft" and "Owner: Ana".
  const parts = text.split(/\s+[—–]\s+|(?:\s+-\s+|／)(?=(?:Owner|Due|担当者?|期限)[:：])/)
  // Removes the part it finds from `parts`. Both calls must therefore come before the join, which
  // makes the task from what is left: "Order — Send it — Owner: Ana — Due: Friday" becomes "Order
  // — Send it", "Ana" and "Friday".
  const take = (label: RegExp) => {
    const at = parts.findIndex(part => label.test(part))
    return at < 0 ? '' : (parts.splice(at, 1)[0] ?? '').replace(label, '')
  }
  const [owner, due] = [take(/^(?:Owner|担当者?)[:：]\s*/), take(/^(?:Due|期限)[:：]\s*/)]
  return [parts.join(' — '), owner, due]
}

/** XML holds no control characters, and a table cell no line break. */
function printable(text: string): string {
  // Null or undefined becomes an empty text, whatever the type promises.
  return String(text ?? '')
    .replace(/\p{Cc}+/gu, ' ')
    .trim()
}
