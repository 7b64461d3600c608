import { WEB_BASE } from '../../../common/product.ts'
import type { ShareInfo } from '../../../common/share.ts'
import { base64UrlEncode } from '../../accounts/sealing/encodings.ts'
import { keyFromText } from '../../accounts/sealing/key-derivation.ts'

const SHARE_KEY_PARAM = 'k='
/** A preview deployment is gone in days and closed to outsiders, so no link may point there. */
const PREVIEW_SUFFIX = '.preview.tavrine.example'

export function shareBase(webBase: string): string {
  const host = URL.parse(webBase)?.hostname
  return !host || host.endsWith(PREVIEW_SUFFIX) ? WEB_BASE : webBase.replace(/\/$/, '')
}

function shareUrlWithoutKey(base: string, shareId: string): string {
  return `${base}/m/${shareId}`
}

/** Browsers send no fragment to a server. */
function shareUrl(base: string, shareId: string, shareKey: Uint8Array): string {
  return `${shareUrlWithoutKey(base, shareId)}#${SHARE_KEY_PARAM}${base64UrlEncode(shareKey)}`
}

export function shareUrlFor(base: string, info: Omit<ShareInfo, 'url'>): string {
  const key = info.password_protected ? null : keyFromText(info.share_key)
  return key ? shareUrl(base, info.share_id, key) : shareUrlWithoutKey(base, info.share_id)
}

/** The link's host plays no part: shares are only ever fetched from this application's own backend. */
export function parseShareId(text: string): string | null {
  const id = /\/m\/([0-9a-fA-F-]{36})/.exec(text)?.[1] ?? /^[0-9a-fA-F-]{36}$/.exec(text)?.[0]
  return id?.toLowerCase() ?? null
}

export function shareKeyFromUrl(text: string): Uint8Array | null {
  const fragment = text.includes('#') ? text.slice(text.indexOf('#') + 1) : ''
  return keyFromText(
    fragment
      .split('&')
      .find(piece => piece.startsWith(SHARE_KEY_PARAM))
      ?.slice(SHARE_KEY_PARAM.length),
  )
}
