/*
 * Tries the instance lock with real folders and sockets. Within one process the first call listens
 * and a second one connects to it, so a mock can watch the handover. The quitting process has to
 * be a child, since the ending flag belongs to the whole module and nothing resets it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { takeInstanceLock } from './single-instance.ts'

// The long name has 160 characters, too many for the socket's path to be used directly, which
// needs less than 100 bytes.
test.each([
  ['a short', 'profile'],
  ['a long', 'profile-'.repeat(20)],
])('with %s path, a second start hands its link over, and other users see nothing of it', async (_, name) => {
  const folder = mkdtempSync(join(tmpdir(), 'instance-'))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const profile = join(folder, name)
  const shared = join(folder, 'shared')
  for (const each of [profile, shared]) mkdirSync(each)
  vi.stubEnv('TMPDIR', shared)
  vi.stubEnv('XDG_RUNTIME_DIR', undefined)

  const onSecond = vi.fn()
  expect(await takeInstanceLock(profile, [], onSecond)).toBe(true)
  expect(await takeInstanceLock(profile, ['tavrine://auth-callback#x'], () => {})).toBe(false)
  expect(onSecond).toHaveBeenCalledWith(['tavrine://auth-callback#x'])
  // On Linux the long path is reached through the opened profile folder, not through the shared
  // temporary one.
  if (process.platform === 'linux') expect(readdirSync(shared)).toEqual([])
})

// Both times are more than 5 s from now, one behind and one ahead, so the left folder counts as
// stale.
test.each([-10, 3600])('a start that died %i s from now holds up nobody', async seconds => {
  const profile = mkdtempSync(join(tmpdir(), 'instance-'))
  onTestFinished(() => rmSync(profile, { recursive: true }))
  mkdirSync(join(profile, 'starting'))
  const at = Date.now() / 1000 + seconds
  utimesSync(join(profile, 'starting'), at, at)
  expect(await takeInstanceLock(profile, [], () => {})).toBe(true)
})

test('a start while the first one quits waits for its end, and runs', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'instance-'))
  onTestFinished(() => rmSync(profile, { recursive: true }))
  const program = `
    import { endInstance, takeInstanceLock } from ${JSON.stringify(join(import.meta.dirname, 'single-instance.ts'))}
    await takeInstanceLock(${JSON.stringify(profile)}, [], () => {})
    endInstance()
    console.log('quitting')
    process.stdin.on('end', () => process.exit()).resume()`
  const first = spawn(process.execPath, ['--input-type=module', '-e', program])
  // The child prints only after `endInstance`, so from here on it answers that it is ending.
  await once(first.stdout, 'data')
  let isRunning = false
  const second = takeInstanceLock(profile, [], () => {}).then(isFirst => {
    isRunning = isFirst
  })
  await sleep(300)
  expect(isRunning).toBe(false)
  // The end of its input lets the child exit; a later try then finds nobody and listens.
  first.stdin.end()
  await second
  expect(isRunning).toBe(true)
})
