/*
 * Tells the backend which installation a request comes from, as a context object or as request
 * headers. Both are put together on demand from values given to the constructor, from the
 * operating system and from an id kept in a file of the user-data folder. The id and the
 * computer's name are worked out at first use and then held for the run, and a failure to store
 * the one or find the other ends in a substitute instead of an error.
 */
import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { arch, hostname, release } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { fieldsOf } from '../../common/values.ts'
import { readPrivateJson, writePrivateFile } from '../basics/private-file.ts'

/** What the backend learns of this computer with counts, failure reports and support tickets. */
export interface DeviceContext {
  platform: 'macos' | 'windows' | 'linux' | null
  os_version: string
  arch: string
  app_version: string
  app_locale: string
}

type DeviceHeaders = Record<
  | 'X-Tavrine-Device'
  | 'X-Tavrine-Device-Kind'
  | 'X-Tavrine-Device-Name'
  | 'X-Tavrine-Platform'
  | 'X-Tavrine-App-Version',
  string
>

/**
 * An id from the file has to fit this before it goes into a header; otherwise a new one replaces
 * it.
 */
const DEVICE_ID = /^[A-Za-z0-9_-]{16,64}$/
const NAME_LENGTH = 60
const NAME_TIMEOUT_MS = 1500

const platformNames: Partial<Record<NodeJS.Platform, DeviceContext['platform']>> = {
  darwin: 'macos',
  win32: 'windows',
  linux: 'linux',
}

/** This computer as the backend knows it. Nothing here ever fails a request. */
export class Device {
  readonly #file: string
  readonly #appVersion: string
  readonly #locale: () => string
  readonly #platform: NodeJS.Platform
  readonly #askName: () => Promise<string>
  #id: string | null = null
  #name: Promise<string> | null = null

  constructor(
    userData: string,
    appVersion: string,
    locale: () => string,
    platform: NodeJS.Platform = process.platform,
    askName: () => Promise<string> = () => systemName(platform),
  ) {
    this.#file = join(userData, 'device-id.json')
    this.#appVersion = appVersion
    this.#locale = locale
    this.#platform = platform
    this.#askName = askName
  }

  /**
   * An arrow function, so that it can be handed on without its object. A platform outside the
   * table, such as "freebsd", gives null.
   */
  deviceContext = (): DeviceContext => ({
    platform: platformNames[this.#platform] ?? null,
    os_version: release(),
    arch: arch(),
    app_version: this.#appVersion,
    app_locale: this.#locale(),
  })

  /** Stable for this installation. */
  backendDeviceId(): string {
    // The field also covers a file that can't be written: without it each call would make another
    // id.
    this.#id ??= storedId(this.#file) ?? newId(this.#file)
    return this.#id
  }

  computerName(): Promise<string> {
    // The promise is kept, not the name, so simultaneous callers share one question, and a failure
    // isn't asked again. Trimming comes first, or a line break at the end would hide ".local" from
    // the pattern: "Studio.local\n" becomes "Studio". Lone surrogates are replaced, since
    // encodeURIComponent throws on them.
    this.#name ??= this.#askName().then(
      // whole characters, because half of one can't be sent
      name =>
        [
          ...name
            .trim()
            .replace(/\.local$/, '')
            .toWellFormed(),
        ]
          .slice(0, NAME_LENGTH)
          .join('') || 'Computer',
      () => 'Computer',
    )
    return this.#name
  }

  /**
   * The name is percent-encoded because a header can't carry every character. The platform goes
   * out under Node's name, "darwin", where deviceContext says "macos".
   */
  async buildDeviceHeaders(): Promise<DeviceHeaders> {
    return {
      'X-Tavrine-Device': this.backendDeviceId(),
      'X-Tavrine-Device-Kind': 'desktop',
      'X-Tavrine-Device-Name': encodeURIComponent(await this.computerName()),
      'X-Tavrine-Platform': this.#platform,
      'X-Tavrine-App-Version': this.#appVersion,
    }
  }
}

/** The name that its owner gave it; elsewhere than on macOS that is the host name. */
async function systemName(platform: NodeJS.Platform): Promise<string> {
  if (platform === 'darwin') {
    const options = { timeout: NAME_TIMEOUT_MS }
    // After the timeout the child is killed and the promise rejects, which becomes an empty name
    // and leads to the host name below.
    const asked = promisify(execFile)('/usr/sbin/scutil', ['--get', 'ComputerName'], options)
    const name = await asked.then(
      ({ stdout }) => stdout.trim(),
      () => '',
    )
    if (name) return name
  }
  return hostname()
}

function storedId(file: string): string | null {
  const { id } = fieldsOf(readPrivateJson(file))
  return typeof id === 'string' && DEVICE_ID.test(id) ? id : null
}

function newId(file: string): string {
  // 18 bytes make 24 base64url characters without padding, which fits DEVICE_ID, so storedId
  // accepts the id at the next start.
  const id = randomBytes(18).toString('base64url')
  try {
    writePrivateFile(file, JSON.stringify({ id, createdAt: new Date().toISOString() }))
  } catch {
    // it serves for this run
  }
  return id
}
