/*
 * Recovers the download id from the address the system stored for the installer: on Windows from
 * the Zone.Identifier stream of the newest setup file, on macOS from the metadata of attached disk
 * images. Both ways fill one shared properties object as they go, so what they learned is returned
 * even when no id turns up. Failed reads end as a missing id, not as an error.
 */
import { execFile } from 'node:child_process'
import { readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { DAY_MS } from '../../common/clock.ts'

// A download id says which download page an installer came from. The system keeps the address with the file.

export interface RecoveredDownloadId {
  downloadId: string | null
  source: 'none' | 'zone' | 'dmg'
  properties: Record<string, unknown>
}

/**
 * The optional number admits repeated downloads, such as "-x64-setup (2).exe".
 */
const INSTALLER = /^Tavrine-\d+\.\d+\.\d+-x64-setup(?: \(\d+\))?\.exe$/i
const DISK_IMAGE = /\/Tavrine-\d+\.\d+\.\d+-(?:arm64|x64)(?: \(\d+\))?\.dmg$/i
const MAX_AGE_MS = 14 * DAY_MS
const CLOCK_SKEW_MS = 60_000

export function isDownloadId(value: unknown): value is string {
  return typeof value === 'string' && /^dl_[0-9a-f]{16}$/.test(value)
}

/** Of the first address in the text that has one. */
function downloadIdFromText(text: string): string | null {
  // The lookahead refuses a longer run of hex digits: 17 of them give no match instead of an id
  // cut to 16.
  return /[?&](?:tvr_dl|dl)=(dl_[0-9a-f]{16})(?![0-9a-fA-F])/.exec(text)?.[1] ?? null
}

function newestInstaller(entries: Array<{ name: string; mtimeMs: number }>, now: number): string | null {
  // Accepts files changed within the last 14 days, or up to a minute ahead of this clock.
  const recent = entries.filter(
    ({ name, mtimeMs }) =>
      INSTALLER.test(name) && now - mtimeMs <= MAX_AGE_MS && mtimeMs - now <= CLOCK_SKEW_MS,
  )
  return recent.sort((a, b) => b.mtimeMs - a.mtimeMs)[0]?.name ?? null
}

function parseZoneIdentifier(text: string): { zoneId: string; hostUrl: string } {
  const field = (name: string) => new RegExp(`^ *${name}=(.*)$`, 'im').exec(text)?.[1]?.trim() ?? ''
  return { zoneId: field('ZoneId'), hostUrl: field('HostUrl') }
}

function dmgImagePaths(text: string): string[] {
  return [...text.matchAll(/^image-path *: *(.+\.dmg)\s*$/gim)].map(([, path]) => path!)
}

export async function recoverDownloadId(
  downloads: string,
  platform = process.platform,
): Promise<RecoveredDownloadId> {
  const properties: Record<string, unknown> = {}
  let downloadId: string | null = null
  if (platform === 'win32') downloadId = await fromZoneStream(downloads, properties).catch(() => null)
  if (platform === 'darwin') downloadId = await fromDiskImage(properties)
  return { downloadId, source: !downloadId ? 'none' : platform === 'win32' ? 'zone' : 'dmg', properties }
}

async function fromZoneStream(
  downloads: string,
  properties: Record<string, unknown>,
): Promise<string | null> {
  const names = (await readdir(downloads)).filter(name => INSTALLER.test(name))
  // A file whose time cannot be read gets 0, which the age limit then rules out.
  const modified = (name: string) =>
    stat(join(downloads, name)).then(
      ({ mtimeMs }) => mtimeMs,
      () => 0,
    )
  const entries = await Promise.all(names.map(async name => ({ name, mtimeMs: await modified(name) })))
  const installer = newestInstaller(entries, Date.now())
  // Set before the early return, so the report can tell a missing installer from one without an
  // id.
  properties.installer_found = installer !== null
  if (!installer) return null
  const stream = await readFile(`${join(downloads, installer)}:Zone.Identifier`, 'utf8').catch(() => '')
  const { zoneId, hostUrl } = parseZoneIdentifier(stream)
  // Only a single digit passes, which keeps other text in the stream out of the report.
  if (/^\d$/.test(zoneId)) properties.zone = zoneId
  return downloadIdFromText(hostUrl)
}

async function fromDiskImage(properties: Record<string, unknown>): Promise<string | null> {
  properties.in_applications = /^(?:\/Users\/[^/]+)?\/Applications\//.test(process.execPath)
  properties.translocated = process.execPath.includes('/AppTranslocation/')
  const images = dmgImagePaths(await outputOf('/usr/bin/hdiutil', ['info'])).filter(path =>
    DISK_IMAGE.test(path),
  )
  // Counts only images whose file name fits; other attached images are ignored.
  properties.installer_found = images.length > 0
  for (const image of images) {
    const id = downloadIdFromText(
      await outputOf('/usr/bin/mdls', ['-raw', '-name', 'kMDItemWhereFroms', image]),
    )
    if (id) return id
  }
  return null
}

/**
 * Yields empty text on failure or after three seconds, which is why the macOS way needs no catch
 * of its own.
 */
function outputOf(program: string, args: string[]): Promise<string> {
  return promisify(execFile)(program, args, { timeout: 3000 }).then(
    ({ stdout }) => stdout,
    () => '',
  )
}
