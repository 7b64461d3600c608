/*
 * Checks how `Dialogs` completes a typed file name and what becomes of an open dialog when the
 * same question is asked again. Both tests point PATH at a fake dialog program, so no real one
 * opens.
 */
import { accessSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeFileDialog } from '../tests/support/file-dialog.ts'
import { Dialogs } from './dialogs.ts'

// An ending has to begin with a letter right after its dot, so ".12" and ". Ito" don't count and
// the proposal's ".pdf" is added.
test.each([
  ['Minutes', 'Minutes.pdf'],
  ['Minutes.doc', 'Minutes.doc'],
  ['Minutes 26.12', 'Minutes 26.12.pdf'],
  ['Dr. Ito', 'Dr. Ito.pdf'],
  // the user was never asked whether this one may be replaced
  ['taken', 'taken'],
])('a file saved as "%s" is named %s', async (typed, named) => {
  const dialog = fakeFileDialog()
  onTestFinished(() => {
    vi.unstubAllEnvs()
    dialog.close()
  })
  vi.stubEnv('PATH', dialog.env.PATH)
  dialog.choose(join(dialog.folder, typed))
  writeFileSync(join(dialog.folder, 'taken.pdf'), '')
  const path = await new Dialogs('/downloads', () => '', 'tavrine').chooseSavePath('Save', 'proposal.pdf')
  expect(path).toBe(join(dialog.folder, named))
})

test('a dialog that is asked for again takes the place of the first', async () => {
  const dialog = fakeFileDialog()
  onTestFinished(() => {
    vi.unstubAllEnvs()
    dialog.close()
  })
  vi.stubEnv('PATH', dialog.env.PATH)
  // `exec` puts `sleep` in the shell's place, so killing the dialog leaves no child holding its
  // output open.
  writeFileSync(join(dialog.folder, 'zenity'), '#!/bin/sh\ntouch "$0-is-open"\nexec sleep 600\n')
  const dialogs = new Dialogs('/downloads', () => '', 'tavrine')
  const first = dialogs.chooseFolder('Folder')
  // The first script must be running before the file is overwritten, or the first call could run
  // the second script.
  await vi.waitFor(() => accessSync(join(dialog.folder, 'zenity-is-open')))
  writeFileSync(join(dialog.folder, 'zenity'), '#!/bin/sh\necho /chosen\n')
  expect(await Promise.all([first, dialogs.chooseFolder('Folder')])).toEqual([null, '/chosen'])
})
