/*
 * Checks how a Chromium packed as a snap is found and used, with shell scripts in place of the
 * snap's programs. The scripts start a real browser but give up when they get a folder outside the
 * one that the snap may write to. First the search along PATH is tested, then the application is
 * started and a PDF is printed with that browser.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { pdfOf } from '../../local-services/minutes/pdf.ts'
import { findBrowser } from '../../platform/browser/browser-program.ts'
import { launchApp } from '../support/launch.ts'

test("Ubuntu's Chromium, a snap, opens windows and prints in the only folder that it may write to", async () => {
  const home = mkdtempSync(join(tmpdir(), 'tavrine-home-'))
  const [snaps, others, own] = [join(home, 'snaps'), join(home, 'others'), join(home, 'snap/chromium/common')]
  const program = (path: string, script: string) =>
    writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  mkdirSync(snaps)
  mkdirSync(others)
  // Looks at the folder for crash reports and at each argument. An empty crash folder or a path
  // below snap/chromium/common passes; another profile, PDF or crash folder ends the script with
  // 1, and the browser doesn't start. The real browser's path is put in here, before
  // TAVRINE_BROWSER is changed below.
  program(
    join(snaps, 'snap'),
    `for given in "crashes=$BREAKPAD_DUMP_LOCATION" "$@"; do
      case "$given" in
        crashes=|*=${own}/*) ;;
        crashes=*|--user-data-dir=*|--print-to-pdf=*) exit 1
      esac
    done
    exec '${findBrowser()}' "$@"`,
  )
  symlinkSync('snap', join(snaps, 'chromium'))
  program(join(others, 'chromium-browser'), 'exec /snap/bin/chromium "$@"')
  // The folder with the wrapper comes first in the path. Still, the snap's own entry must be found
  // and not chromium-browser, which merely calls it; a google-chrome in that first folder then
  // wins.
  const found = () => findBrowser({ PATH: `${others}:${snaps}` })
  expect(found()).toBe(join(snaps, 'chromium'))
  program(join(others, 'google-chrome'), '')
  expect(found()).toBe(join(others, 'google-chrome'))

  vi.stubEnv('HOME', home)
  vi.stubEnv('TAVRINE_BROWSER', join(snaps, 'chromium'))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  })
  // Starting and ending is the whole check: with a folder that the script refuses, no window would
  // open.
  await (await launchApp()).discard()
  const outline = { lang: 'en', kind: 'Minutes', title: 'Planning', facts: [], sections: [], notice: '' }
  expect(String(await pdfOf(outline))).toMatch(/^%PDF/)
})
