import { spawnSync } from 'node:child_process'
import { chmodSync, existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { findBrowser } from '../platform/browser/browser-program.ts'
import { linkPrograms } from './test-programs.ts'

// npm test [-- path]: types, style, then every test or those of the given paths

const root = join(import.meta.dirname, '..')
const paths = process.argv.slice(2)
// apt has no Chromium in a container with Ubuntu
if (!findBrowser() && process.getuid?.() === 0 && existsSync('/usr/bin/apt-get')) {
  const browser = chromium.executablePath()
  const installer = join(root, 'node_modules', 'playwright-core', 'cli.js')
  const install = [installer, 'install', 'chromium', '--with-deps', '--no-shell']
  if (!existsSync(browser)) spawnSync(process.execPath, install, { stdio: 'inherit' })
  process.env.TAVRINE_BROWSER = browser
}
/** Whatever tests leave lying about goes with it. */
const scratch = mkdtempSync(join(tmpdir(), 'tests-'))
// some are tried as a user who may do little
chmodSync(scratch, 0o755)
const env = { ...process.env, TMPDIR: scratch, PATH: linkPrograms(join(scratch, 'programs')) }

function check(title: string, program: string, args: string[]): boolean {
  console.log(`\n${title}`)
  const { status } = spawnSync(process.execPath, [join(root, 'node_modules', program), ...args], {
    cwd: root,
    stdio: 'inherit',
    env,
  })
  return status === 0
}

const results = {
  types: check('Types', 'typescript/bin/tsc', ['-b']),
  style: check('Style', '@biomejs/biome/bin/biome', ['check', '--error-on-warnings']),
  tests: check('Tests', 'vitest/vitest.mjs', ['run', ...paths]),
}
rmSync(scratch, { recursive: true, force: true, maxRetries: 5 })
const bad = Object.entries(results).flatMap(([name, good]) => (good ? [] : [name]))
console.log(bad.length ? `\nNOT GOOD: ${bad.join(', ')}` : '\nAll good.')
process.exit(bad.length ? 1 : 0)
