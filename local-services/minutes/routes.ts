/*
 * Answers the request that exports a meeting's minutes as a file. The body passes a size check,
 * parsing and a shape check, then becomes an outline, which the renderer of the wished format
 * turns into bytes. A refused body gets 413 or 400, and a failure while rendering gets 500.
 */
import {
  isMinutesOptions,
  MINUTES_MAX_BODY_BYTES,
  type MinutesExportRequest,
  type MinutesFormat,
} from '../../common/minutes.ts'
import { isRecord, parseJson } from '../../common/values.ts'
import type { Accounts } from '../accounts/accounts.ts'
import { json, type Route, signedInRoutes } from '../router.ts'
import { type Outline, outlineOf } from './outline.ts'

/** Their libraries are big, so each is loaded when it is first asked for. */
const FORMATS: Record<MinutesFormat, { type: string; render: (outline: Outline) => Promise<Buffer> }> = {
  pdf: { type: 'application/pdf', render: async outline => (await import('./pdf.ts')).pdfOf(outline) },
  docx: {
    type: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
    // A failed import rejects like a failed rendering, so both end in the route's 500.
    render: async outline => (await import('./word.ts')).wordOf(outline),
  },
  xlsx: {
    type: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
    render: async outline => (await import('./excel.ts')).excelOf(outline),
  },
  md: {
    type: 'text/markdown; charset=utf-8',
    render: async outline => (await import('./markdown.ts')).markdownOf(outline),
  },
}

export function minutesRoutes(accounts: Accounts): Route[] {
  return signedInRoutes(accounts, {
    'POST /api/minutes/export': async request => {
      const text = await request.text()
      // The limit counts UTF-8 bytes, not characters: a Japanese letter has length 1 but takes 3
      // bytes.
      if (Buffer.byteLength(text) > MINUTES_MAX_BODY_BYTES) return json({ error: 'too_large' }, 413)
      const body = parseJson(text)
      if (!isMinutesRequest(body)) return json({ error: 'bad_request' }, 400)
      // Needs the check above, as a format without an entry would throw here, outside the try.
      const { type, render } = FORMATS[body.format]
      try {
        // it proposes no name: the application's own is as good
        return new Response(await render(outlineOf(body)), { headers: { 'Content-Type': type } })
      } catch (error) {
        console.error('The minutes could not be made:', error)
        return json({ error: 'failed' }, 500)
      }
    },
  })
}

/**
 * Empty lists pass, missing ones don't. Entries need only be records; their fields aren't looked
 * at here.
 */
function isMinutesRequest(body: unknown): body is MinutesExportRequest {
  if (!isRecord(body) || !isMinutesOptions(body) || !isRecord(body.meeting)) return false
  return [body.meeting.speakers, body.meeting.utterances].every(
    list => Array.isArray(list) && list.every(isRecord),
  )
}
