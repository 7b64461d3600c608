/*
 * The answer is kept in memory and in a small file, so a start without a connection still knows
 * the last one. Callers ask isOn at any time without waiting, while refresh brings in a newer
 * answer.
 */
import { join } from 'node:path'
import { fieldsOf } from '../../../common/values.ts'
import type { BackendApi } from '../../accounts/backend-api.ts'
import { replaceJsonFile } from '../../basics/atomic-file.ts'
import { readPrivateJson } from '../../basics/private-file.ts'

/** Lets the backend turn the live engine off for everybody. Its last answer holds while it can't be reached. */
export class ServerSwitch {
  readonly #file: string
  readonly #backend: Pick<BackendApi, 'fetchClientFlags'>
  /**
   * Undefined until the first question, which reads the file.
   */
  #isOn: boolean | undefined

  constructor(userData: string, backend: Pick<BackendApi, 'fetchClientFlags'>) {
    this.#file = join(userData, 'live-speakers-remote.json')
    this.#backend = backend
  }

  isOn(): boolean {
    // Only a stored false turns the engine off; a file without that field leaves it on.
    this.#isOn ??= fieldsOf(readPrivateJson(this.#file)).enabled !== false
    return this.#isOn
  }

  async refresh(): Promise<void> {
    const enabled = (await this.#backend.fetchClientFlags())?.live_speakers
    // An answer without a clear yes or no changes nothing.
    if (typeof enabled !== 'boolean') return
    // The comparison needs the old value, so it comes before the assignment.
    if (enabled !== this.isOn()) console.log(`[LiveSpeakers] server switch ${enabled ? 'on' : 'off'}`)
    this.#isOn = enabled
    await replaceJsonFile(this.#file, { enabled, at: new Date().toISOString() }, { flush: false })
  }
}
