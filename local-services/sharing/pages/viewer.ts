/*
 * Fetches the share named in the path, opens it and fills the page with the meeting. An unsealed
 * envelope goes straight to `show`; a sealed one gets its key from the URL fragment or, if it
 * carries `pw`, from the password form, and then passes through `openWith`. The text appears
 * before the media is fetched, so a recording that fails leaves the transcript readable.
 */
import { formatElapsed } from '../../../common/clock.ts'
import { atCurrentPort } from '../../../common/local-service-hosts.ts'
import { titleIn } from '../../../common/meeting-title.ts'
import {
  isSealedEnvelope,
  readSharePayload,
  type ShareEnvelope,
  type SharePayload,
} from '../../../common/share.ts'
import { labelIn } from '../../../common/speakers/speaker-labels.ts'
import { localizeSummaryJa, withoutTitle } from '../../../common/summary/summary-text.ts'
import type { UiLanguage } from '../../../common/text-lookup.ts'
import { FormError } from '../../accounts/pages/account.ts'
import { element, onSubmit, run } from '../../accounts/pages/form.ts'
import { type Bytes, fromBase64Url } from '../../accounts/pages/web-keys.ts'
import { openMedia, openPayload, unwrapShareKey } from './open-share.ts'

// Whatever is in a share is a stranger's text: it only ever becomes `textContent`.

const shareId = location.pathname.split('/').at(-1)?.toLowerCase() ?? ''
/**
 * Makes a `catch` handler that drops the original error and throws a message name in its place.
 */
const failWith = (message: string) => (): never => {
  throw new FormError(message)
}

void run(async () => {
  const response = await fetch(`/api/share/${shareId}`, { cache: 'no-store' })
  if (!response.ok) throw new FormError({ 404: 'notFound', 410: 'expired' }[response.status] ?? 'failed')
  const envelope: unknown = await response.json()
  if (!isSealedEnvelope(envelope)) return show(envelope, null)
  const { pw } = envelope
  if (!pw) {
    // Browsers do not send the fragment with a request, so the key has to be read here.
    const key = new URLSearchParams(location.hash.slice(1)).get('k') ?? ''
    // 43 base64url characters without padding hold 32 bytes. A link that lost its end stops here,
    // before any decryption.
    if (!/^[\w-]{43}$/.test(key)) throw new FormError('missingKey')
    return openWith(envelope, fromBase64Url(key))
  }
  element('form').hidden = false
  element('input').focus()
  // The catch covers only the unwrapping, so a payload that fails afterwards reports `keyMismatch`
  // and not a wrong password.
  onSubmit(async ({ password = '' }) =>
    openWith(envelope, await unwrapShareKey(shareId, pw, password).catch(failWith('wrongPassword'))),
  )
})

async function openWith(envelope: ShareEnvelope, key: Bytes): Promise<void> {
  await show(await openPayload(shareId, key, envelope.enc_payload).catch(failWith('keyMismatch')), key)
}

async function show(opened: unknown, key: Bytes | null): Promise<void> {
  const meeting = readSharePayload(opened)
  if (!meeting) throw new FormError('failed')
  const lang = document.documentElement.lang as UiLanguage
  const date = new Date(meeting.date).toLocaleString(lang, {
    dateStyle: 'long',
    timeStyle: 'short',
  })
  element('h1').textContent = titleIn(lang, meeting.title)
  element('#facts').textContent = [date, formatElapsed(meeting.duration_seconds), meeting.owner_name]
    .filter(Boolean)
    .join(' · ')
  element('#summary').hidden = !meeting.summary
  const summary = localizeSummaryJa(withoutTitle(meeting.summary ?? ''), lang)
  // Takes out Markdown that `textContent` would show raw: heading marks, bold asterisks and the
  // empty checkbox after a list dash. `- [ ] **Send** notes` becomes `- Send notes`.
  element('#summary div').textContent = summary.replace(/^#+ |\*\*|(?<=^\s*- )\[ \] /gm, '').trim()
  const names = new Map(meeting.speakers.map(({ id, label }) => [id, labelIn(lang, label)]))
  for (const { speaker_id, start, text } of meeting.utterances) {
    const line = element('#transcript').appendChild(document.createElement('p'))
    line.appendChild(document.createElement('b')).textContent =
      `${formatElapsed(start)} ${names.get(speaker_id) ?? ''}`
    line.append(text)
  }
  // Reached only after a successful opening, so a wrong password leaves the form in place for
  // another try.
  element('form').hidden = true
  element('article').hidden = false
  if (key) await showMedia(meeting, key).catch(failWith('mediaFailed'))
}

async function showMedia({ audio_url, video_url }: SharePayload, key: Bytes): Promise<void> {
  // Video wins when both addresses are given. The kind names the element to create and is also
  // part of the label for decryption, so it must fit the address chosen below.
  const kind = video_url ? 'video' : 'audio'
  const url = URL.parse(atCurrentPort(video_url ?? audio_url ?? '', location.origin))
  // an address elsewhere would tell its owner who opened the link
  if (url?.origin !== location.origin) return
  const loading = element('#media p')
  loading.hidden = false
  try {
    const media = await openMedia(shareId, key, kind, await (await fetch(url)).arrayBuffer())
    const player = element('#media').appendChild(document.createElement(kind))
    player.controls = true
    player.src = URL.createObjectURL(media)
  } finally {
    // Runs after a failure too, or the loading note would stay beside the error.
    loading.hidden = true
  }
}
