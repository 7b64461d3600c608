import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { startBackend } from './backend.ts'
import { type DeviceOptions, openDevice } from './device.ts'

/** A backend for one test, and a way to start devices on it; the same name is the same computer after a restart. */
export async function backendWithDevices() {
  const backend = await startBackend()
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  onTestFinished(() => {
    backend.close()
    vi.restoreAllMocks()
  })
  const device = (name: string, options?: DeviceOptions) => {
    const opened = openDevice(join(backend.folder, name), backend.port, options)
    onTestFinished(() => opened.close())
    return opened
  }
  return { ...backend, device }
}

/** Changes are ordered by their millisecond. */
export async function nextMillisecond(): Promise<void> {
  const now = Date.now()
  while (Date.now() <= now + 1) await new Promise(setImmediate)
}
