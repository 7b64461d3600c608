/*
 * Checks the command with which the desktop starts the application again. `entryFor` writes such
 * an entry as text, and the tests read the command back out of it, or feed it to the next start as
 * the earlier entry.
 */
import { expect, test } from 'vitest'
import { commandIn, execLine } from '../../platform/desktop-entry.ts'
import { startCommand } from './start-at-login.ts'

const entryFor = (env: NodeJS.ProcessEnv, earlier: string | null = null) =>
  `[Desktop Entry]\nExec=${execLine(startCommand(earlier, env))} %u\nTerminal=false\n`
// any file that is there
const HOSTS = import.meta.filename

test('an entry gives back the command it was written with', () => {
  // Blanks, quotes, `$`, `%`, backslash and backtick have to survive the way there and back; '%%'
  // must come back as two signs.
  const command = ['env', 'TAVRINE_HOSTS=/home/ann/my "own" $files/100%\\hosts.json', '/node', 'a`b', '%%']
  expect(commandIn(`Name=x\nExec=${execLine(command)}\n`)).toEqual(command)
})

test.each([
  ['no hosts', {}, HOSTS],
  ['hosts of its own', { TAVRINE_HOSTS: '/other.json' }, '/other.json'],
  ['expressly none', { TAVRINE_HOSTS: '' }, undefined],
  ['another profile', { PELLWYN_USERDATA_DIR: '/trial' }, undefined],
])('a start with %s after one with hosts', (_, env, hosts) => {
  // The earlier hosts are this test file, since a path is kept only while its file exists.
  const entry = entryFor(env, entryFor({ TAVRINE_HOSTS: HOSTS }))
  expect(commandIn(entry).find(each => each.startsWith('TAVRINE_HOSTS='))).toBe(
    hosts && `TAVRINE_HOSTS=${hosts}`,
  )
})

test('hosts whose file is gone are forgotten', () => {
  expect(entryFor({}, entryFor({ TAVRINE_HOSTS: '/gone.json' }))).not.toContain('gone')
})
