/*
 * Sorts the focused app or web page into a category and tells which hosts are private. The
 * category comes from the first lookup that succeeds, from exact ids down to words in a name, with
 * "docs" as the last resort. The host check stands apart from this and has its own list of
 * domains.
 */
import type { FocusedContext } from '../helper-protocol.ts'
import { wholeWord } from '../text/word-lists.ts'
import type { AppCategory } from '../types.ts'
import { BUNDLE_IDS, BUNDLE_PREFIXES, DEVELOPER_HOSTS, PROGRAM_NAMES, WEB_HOSTS } from './app-tables.ts'

/**
 * Compiled once; without the g flag, test() keeps no position between calls.
 */
const NAME_PATTERNS = PROGRAM_NAMES.map(
  ([category, names]) => [category, new RegExp(wholeWord(names), 'u')] as const,
)
const PRIVATE_ADDRESS = /^(?:(?:127|10)\.\d+|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.\d+\.\d+$|^0\.0\.0\.0$/

const bareHost = (host: string) => host.toLowerCase().replace(/^www\./, '')
/**
 * The added dot keeps "notslack.com" from counting as slack.com.
 */
const isUnder = (host: string, domain: string) => host === domain || host.endsWith(`.${domain}`)

function hostCategoryOf(host: string | null | undefined): AppCategory | undefined {
  const bare = bareHost(host ?? '')
  return WEB_HOSTS.find(([, domains]) => domains.some(domain => isUnder(bare, domain)))?.[0]
}

function nameCategoryOf(name: string | null | undefined): AppCategory | undefined {
  const bare = (name ?? '').toLowerCase().replace(/\.exe$/, '')
  return NAME_PATTERNS.find(([, pattern]) => pattern.test(bare))?.[0]
}

export function appCategoryOf(app: Partial<FocusedContext>): AppCategory {
  const bundleId = app.bundleId ?? ''
  // The host comes before the names, so a mail page in a browser is "email" whatever the browser
  // is called.
  return (
    BUNDLE_IDS.find(([, ids]) => ids.includes(bundleId))?.[0] ??
    hostCategoryOf(app.host) ??
    BUNDLE_PREFIXES.find(([, prefixes]) => prefixes.some(prefix => bundleId.startsWith(prefix)))?.[0] ??
    nameCategoryOf(app.processName) ??
    nameCategoryOf(app.appName) ??
    'docs'
  )
}

/** What is written on such a page never goes to a service as context. */
export function isPrivateHost(host: string | null | undefined): boolean {
  if (!host) return false
  if (/^(?:::1|\[::1\](?::\d+)?)$/.test(host)) return true
  const bare = bareHost(host).replace(/:\d+$/, '')
  return (
    PRIVATE_ADDRESS.test(bare) ||
    /\.(?:local|localhost|internal|test)$/.test(bare) ||
    DEVELOPER_HOSTS.some(domain => isUnder(bare, domain))
  )
}
