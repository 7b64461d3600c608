import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Stands in for the system's file dialog. Start the application with `env`; `folder` is for the test's files. */
export function fakeFileDialog() {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-dialog-'))
  const answer = join(folder, 'answer')
  writeFileSync(join(folder, 'zenity'), `#!/bin/sh\ncat ${answer}\n`, { mode: 0o755 })
  return {
    folder,
    env: { PATH: `${folder}:${process.env.PATH}` },
    /** The empty path cancels. */
    choose: (path: string) => writeFileSync(answer, path),
    close: () => rmSync(folder, { recursive: true, force: true }),
  }
}
