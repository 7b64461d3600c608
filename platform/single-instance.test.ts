import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { takeInstanceLock } from './single-instance.ts'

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
  if (process.platform === 'linux') expect(readdirSync(shared)).toEqual([])
})

test.each([-10, 3600])('a start that died %i s from now holds up nobody', async seconds => {
  const profile = mkdtempSync(join(tmpdir(), 'instance-'))
  onTestFinished(() => rmSync(profile, { recursive: true }))
  mkdirSync(join(profile, 'starting'))
  const at = Date.now() / 1000 + seconds
  utimesSync(join(profile, 'starting'), at, at)
  expect(await takeInstanceLock(profile, [], () => {})).toBe(true)
})
