/*
 * Reads the user's languages from the system: the preference list on macOS, a single locale on
 * Windows, and the locale variables elsewhere. `systemLocale` falls back to some locale, while the
 * list can be empty where it comes from the variables.
 */
import { execFileSync } from 'node:child_process'

/** The user's languages in order of preference, as tags such as "ja-JP". */
export function preferredLanguages(
  env: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
): string[] {
  if (platform === 'darwin') {
    const list = execFileSync('defaults', ['read', '-g', 'AppleLanguages'], { encoding: 'utf8' })
    return [...list.matchAll(/[A-Za-z][\w-]+/g)].map(match => match[0])
  }
  if (platform === 'win32') return [systemLocale(env)]
  const locale = env.LC_ALL || env.LC_MESSAGES || env.LANG || ''
  // LANGUAGE "de_AT:en" with LANG "de_AT.UTF-8" gives "de-AT", "en" and "de-AT" again; the set
  // below keeps the first of each, so the order of preference stays.
  const languages = [...(env.LANGUAGE ?? '').split(':'), locale]
    .map(entry => entry.replace(/[.@].*$/, '').replace('_', '-'))
    .filter(entry => entry && entry !== 'C' && entry !== 'POSIX')
  return [...new Set(languages)]
}

/** "C" and an unset locale count as American English. */
export function systemLocale(env: NodeJS.ProcessEnv = process.env): string {
  const named = (env.LC_ALL || env.LC_MESSAGES || env.LANG || '').replace(/[.@].*$/, '').replace('_', '-')
  if (named && named !== 'C' && named !== 'POSIX') return named
  return process.platform === 'linux' ? 'en-US' : Intl.DateTimeFormat().resolvedOptions().locale
}
