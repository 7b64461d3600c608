/*
 * Registers a scheme in a temporary data folder and waits until the index names its entry: first
 * with nothing there, then without the index, then with a foreign one.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { registerUrlScheme } from './url-scheme.ts'

test('the index that desktop portals read names our links, whatever an earlier start left', async () => {
  const home = mkdtempSync(join(tmpdir(), 'tavrine-home-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
  vi.stubEnv('XDG_DATA_HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const index = join(home, 'applications', 'mimeinfo.cache')
  const isNamed = async () => {
    registerUrlScheme('tavrine', 'Tavrine', () => ['/bin/true'])
    // Polled, because registration starts `update-desktop-database` without waiting for it.
    await expect
      .poll(() => readFileSync(index, 'utf8'), { timeout: 5000 })
      .toContain('x-scheme-handler/tavrine=tavrine-links.desktop;')
  }
  await isNamed()
  // The entry stays as it was, so only the missing index prevents an early return.
  rmSync(index)
  await isNamed()
  // made by another program while our entry wasn't there
  writeFileSync(index, '[MIME Cache]\nx-scheme-handler/other=other.desktop;\n')
  await isNamed()
})
