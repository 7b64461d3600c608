/*
 * Packs finished minutes into a ZIP in memory and adds a text report of the meetings that could
 * not be included. Entry names go through one shared set, which keeps them distinct, and the
 * report and archive names follow the language of the minutes. Dates in both come from one
 * formatter, whose fixed layout the archive name depends on.
 */
import { buffer } from 'node:stream/consumers'
import { ZipFile } from 'yazl'
import { titleIn } from '../../../common/meeting-title.ts'
import type { MinutesLanguage, MinutesOptions } from '../../../common/minutes.ts'
import type { MinutesFile } from './request.ts'

export interface ReportRow {
  title: string
  date: string
  reason: 'no_transcript' | 'too_large' | 'failed'
}

/** In the language of the minutes, which need not be that of the interface. */
const MINUTES_REPORT_TEXTS = {
  en: {
    fileName: 'not-exported.txt',
    heading: 'These meetings were not exported.',
    no_transcript: 'No transcript',
    too_large: 'Too long to export',
    failed: 'Could not be created. Please try again',
  },
  ja: {
    fileName: '書き出せなかった会議.txt',
    heading: '次の会議は書き出せませんでした。',
    no_transcript: '文字起こしがありません',
    too_large: '会議が長すぎるため書き出せません',
    failed: '作成できませんでした。もう一度お試しください',
  },
}

export function buildMinutesArchive(
  files: readonly MinutesFile[],
  report: readonly ReportRow[],
  { format, lang }: MinutesOptions,
): Promise<Buffer> {
  const zip = new ZipFile()
  const used = new Set<string>()
  // the other formats are compressed already
  for (const { name, bytes } of files)
    zip.addBuffer(bytes, uniqueArchiveName(name, used), { compress: format === 'md' })
  // The report is named after the files, so in a clash it is the report that gets a number.
  // Without rows there is no report.
  if (report.length > 0) {
    const name = uniqueArchiveName(MINUTES_REPORT_TEXTS[lang].fileName, used)
    zip.addBuffer(Buffer.from(notExportedReport(report, lang)), name)
  }
  // The output stream finishes only after `end()`; without it the returned promise would stay
  // pending.
  zip.end()
  return buffer(zip.outputStream)
}

/** Adds the name that it returns to `used`. */
export function uniqueArchiveName(name: string, used: Set<string>): string {
  const dot = name.lastIndexOf('.')
  // A dot at the very start belongs to the base, so '.pdf' is numbered as '.pdf (2)'.
  const [base, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, '']
  let unique = name
  // Compares in lower case because many file systems treat 'a.pdf' and 'A.pdf' as one file, while
  // the returned name keeps its case. After those two, another 'a.pdf' finds 'a (2).pdf' taken as
  // well and becomes 'a (3).pdf'.
  for (let n = 2; used.has(unique.toLowerCase()); n++) unique = `${base} (${n})${extension}`
  used.add(unique.toLowerCase())
  return unique
}

export function notExportedReport(
  rows: readonly ReportRow[],
  lang: MinutesLanguage,
  timeZone?: string,
): string {
  const texts = MINUTES_REPORT_TEXTS[lang]
  const lines = rows.map(row => {
    const title = titleIn(lang, row.title).trim()
    // An unreadable date gives an empty string, and the templates below then drop the parentheses
    // too.
    const date = formatReportDate(row.date, timeZone)
    return lang === 'ja'
      ? `・${title}${date && `（${date}）`}：${texts[row.reason]}`
      : `• ${title}${date && ` (${date})`}: ${texts[row.reason]}`
  })
  // without the byte order mark, older editors take it for the system's own encoding
  return `\ufeff${texts.heading}\n\n${lines.join('\n')}\n`
}

function formatReportDate(date: string, timeZone?: string): string {
  if (Number.isNaN(Date.parse(date))) return ''
  const two = '2-digit'
  const parts = { year: 'numeric', month: two, day: two, hour: two, minute: two } as const
  // The Japanese locale serves both languages for its year-first order, and `h23` writes midnight
  // as 00. Without a `timeZone` the computer's own applies.
  return new Date(date).toLocaleString('ja-JP', { ...parts, hourCycle: 'h23', timeZone })
}

export function archiveFileName(lang: MinutesLanguage, date: Date, count: number): string {
  // Relies on the date filling the first ten characters: '2026/03/05 00:05' becomes '20260305'.
  const day = formatReportDate(date.toISOString()).slice(0, 10).replaceAll('/', '')
  return lang === 'ja' ? `議事録_${day}_${count}件.zip` : `Minutes_${day}_${count}.zip`
}
