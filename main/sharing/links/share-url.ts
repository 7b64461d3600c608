import { WEB_BASE } from '../../../common/product.ts'
import type { ShareInfo } from '../../../common/share.ts'
import { keyFromText } from '../../accounts/sealing/key-derivation.ts'

/** A preview deployment is gone in days and closed to outsiders, so no link may point there. */
const PREVIEW_SUFFIX = '.preview.tavrine.example'

export function shareBase(webBase: string): string {
  const host = URL.parse(webBase)?.hostname
  return !host || host.endsWith(PREVIEW_SUFFIX) ? WEB_BASE : webBase.replace(/\/$/, '')
}

export function shareUrlFor(base: string, info: Omit<ShareInfo, 'url'>): string {
  const key = info.password_protected ? null : keyFromText(info.share_key)
  // browsers send no fragment to a server
  return `${base}/m/${info.share_id}${key ? `#k=${info.share_key}` : ''}`
}

/** The link's host plays no part: shares are only ever fetched from this application's own backend. */
export function parseShareId(text: string): string | null {
  const id = /\/m\/([0-9a-fA-F-]{36})/.exec(text)?.[1] ?? /^[0-9a-fA-F-]{36}$/.exec(text)?.[0]
  return id?.toLowerCase() ?? null
}

export function shareKeyFromUrl(text: string): Uint8Array | null {
  const fragment = /#(.*)/s.exec(text)?.[1]
  return keyFromText(new URLSearchParams(fragment).get('k') ?? '')
}
