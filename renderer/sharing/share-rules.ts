import { DAY_MS } from '../../common/clock.ts'
import type { ShareInfo, ShareOptions } from '../../common/share.ts'

/** Lifetimes in milliseconds. */
const shareExpiryChoices = {
  never: null,
  '1d': DAY_MS,
  '1w': 604_800_000,
  '1m': 2_592_000_000,
} as const
export type ExpiryChoice = keyof typeof shareExpiryChoices

/** What the user changed in the popover; whatever is null stays as the share has it. */
export interface ShareChoices {
  protect: boolean | null
  password: string
  confirmation: string
  expiry: ExpiryChoice | null
}

export const UNCHANGED: ShareChoices = { protect: null, password: '', confirmation: '', expiry: null }

export function isProtected(share: ShareInfo | null, choices: ShareChoices): boolean {
  return choices.protect ?? share?.password_protected ?? false
}

/** A past expiry would be published again. */
function isExpired(share: ShareInfo | null, { expiry }: ShareChoices, now: number): boolean {
  return expiry === null && Date.parse(share?.expires_at ?? '') <= now
}

/** The link, when it is the one that these choices will publish. A copy from another device has no key yet. */
export function knownLink(share: ShareInfo | null, choices: ShareChoices, now: number): string | null {
  if (!share?.share_key || isExpired(share, choices, now)) return null
  return isProtected(share, choices) === Boolean(share.password_protected) ? share.url : null
}

/** What the user has to choose before there can be a link. */
export function missingChoice(share: ShareInfo | null, choices: ShareChoices, now: number) {
  if (isExpired(share, choices, now)) return 'review.shareExpired'
  if (!isProtected(share, choices)) return null
  if (!choices.password && !share?.password_protected) return 'review.sharePasswordEmpty'
  return choices.password === choices.confirmation ? null : 'review.sharePasswordMismatch'
}

export function accessOptions(share: ShareInfo | null, choices: ShareChoices, now: number): ShareOptions {
  const lifetime = choices.expiry ? shareExpiryChoices[choices.expiry] : undefined
  return {
    password: isProtected(share, choices) ? choices.password || undefined : '',
    expiresAt: typeof lifetime === 'number' ? new Date(now + lifetime).toISOString() : lifetime,
  }
}

/** The fragment carries the key and survives unchanged. */
export function withLangParam(url: string, language: string): string {
  const [, path, query = '', fragment = ''] = /^([^?#]*)(?:\?([^#]*))?(#.*)?$/s.exec(url) ?? []
  const others = query.split('&').filter(parameter => parameter && !/^lang=/i.test(parameter))
  return `${path}?${[...others, `lang=${language}`].join('&')}${fragment}`
}
