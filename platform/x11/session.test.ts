/*
 * Runs `blursXPrograms` against a shell script that stands in for `gsettings`, covering its
 * answers, its failure, a hang and a session where it isn't needed.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { blursXPrograms } from './session.ts'

// `exec` puts `sleep` in the shell's place, so the kill after the timeout hits it directly and no
// child keeps the output open.
test.each([
  ['wayland', `echo "['scale-monitor-framebuffer']"`, true],
  ['wayland', `echo "['scale-monitor-framebuffer', 'xwayland-native-scaling']"`, false],
  ['wayland', 'echo "No such schema" >&2; exit 1', false],
  ['wayland', 'exec sleep 600', false],
  ['x11', `echo "['scale-monitor-framebuffer']"`, false],
])(
  'under %s, where gsettings does `%s`, text of X programs is blurred: %s',
  async (type, script, isBlurred) => {
    const folder = mkdtempSync(join(tmpdir(), 'tavrine-session-'))
    onTestFinished(() => {
      vi.unstubAllEnvs()
      rmSync(folder, { recursive: true })
    })
    writeFileSync(join(folder, 'gsettings'), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
    // Comes first to win over an installed `gsettings`; the rest is still needed to find `sleep`.
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
    vi.stubEnv('DISPLAY', ':0')
    vi.stubEnv('XDG_SESSION_TYPE', type)
    expect(await blursXPrograms()).toBe(isBlurred)
  },
)
