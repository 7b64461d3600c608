/*
 * Derives a file name for exported minutes from the response headers, or from the meeting when
 * they give nothing usable. Each candidate is percent-decoded first and sanitized afterwards, so
 * that encoded separators and control characters are caught as well.
 */
import { localDay } from '../../../common/clock.ts'
import type { MinutesExportRequest, MinutesFormat } from '../../../common/minutes.ts'
import { titleInFileName, UNSAFE_IN_NAMES } from '../file-names.ts'

/** The name that the backend proposes, made safe: it is outside input. */
export function minutesFileName(headers: Headers, request: MinutesExportRequest): string {
  const extended = /filename\*\s*=\s*UTF-8''([^;]+)/i.exec(headers.get('Content-Disposition') ?? '')?.[1]
  const name =
    percentDecoded(headers.get('X-Tavrine-Filename')?.trim()) ||
    percentDecoded(extended?.trim().replace(/^"(.*)"$/, '$1')) ||
    defaultMinutesFileName(request)
  return sanitizeMinutesFileName(name, request.format)
}

function sanitizeMinutesFileName(name: string, format: MinutesFormat): string {
  // Only the last path segment counts: '../../.bashrc' becomes '.bashrc', loses its leading dot
  // and ends as 'bashrc.pdf'. From 'a/..' nothing remains, which gives 'Minutes'.
  const last = name.split(/[\\/]/).at(-1) ?? ''
  const safe =
    last
      .replace(UNSAFE_IN_NAMES, '_')
      .replace(/^[.\s]+/, '')
      .trim() || 'Minutes'
  // The ending is compared without case, so 'a_b.PDF' does not become 'a_b.PDF.pdf'.
  return safe.toLowerCase().endsWith(`.${format}`) ? safe : `${safe}.${format}`
}

function defaultMinutesFileName({ meeting, format, lang }: MinutesExportRequest): string {
  const [kind, untitled] = lang === 'ja' ? ['議事録', '会議'] : ['Minutes', 'Meeting']
  return `${kind}_${dayOf(meeting.date)}_${titleInFileName(meeting.title, '_') || untitled}.${format}`
}

/** The computer's own day, as the document has it. */
function dayOf(date: string): string {
  // A meeting with an unreadable date gets today's.
  return localDay(Number.isNaN(Date.parse(date)) ? new Date() : date).replaceAll('-', '')
}

function percentDecoded(text = ''): string {
  try {
    return decodeURIComponent(text)
  } catch {
    // A broken sequence such as '%E0' makes `decodeURIComponent` throw.
    return ''
  }
}
