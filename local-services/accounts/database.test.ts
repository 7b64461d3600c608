/*
 * Checks that Accounts recovers from a damaged database file. Each case makes a copy that knows
 * Ann but not Ben, ruins the file and starts again: Ann's session must still renew, and Ben's must
 * be unknown. Then Ann is deleted and the file ruined once more, and she must not come back from a
 * copy.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test } from 'vitest'
import { Accounts } from './accounts.ts'

/** A page that is read only when somebody signs in. */
function spoilAddresses(file: string) {
  const database = new DatabaseSync(file)
  const index = database.prepare(
    "SELECT rootpage FROM sqlite_schema WHERE name = 'sqlite_autoindex_accounts_2'",
  )
  // SQLite counts pages from 1, so page 3 would cover the bytes from 8192 up to 12288 at 4096
  // bytes a page.
  const page = Number(index.get()?.rootpage)
  database.close()
  writeFileSync(file, readFileSync(file).fill(0xff, (page - 1) * 4096, page * 4096))
}

test.each([
  ['overwritten', (file: string) => writeFileSync(file, 'no database '.repeat(1000))],
  ['cut off', (file: string) => truncateSync(file, 8192)],
  ['left empty', (file: string) => truncateSync(file, 0)],
  ['damaged where the addresses are', spoilAddresses],
])('a file that was %s gives way to its last copy, without what was deleted', async (_, damage) => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-accounts-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'accounts.db')
  const restart = async (accounts: Accounts) => {
    // Moves the write-ahead log into the main file and empties it, so that the damage meets all
    // the data and no log can repair it.
    accounts.database.exec('PRAGMA wal_checkpoint(TRUNCATE)')
    accounts.database.close()
    damage(file)
    return new Accounts(folder)
  }
  let accounts = new Accounts(folder)
  const ann = (await accounts.create('ann@example.com', 'email', 'a password')) ?? expect.unreachable()
  const session = accounts.openSession(ann)
  await accounts.keepCopy()
  const ben = (await accounts.create('ben@example.com', 'email', 'a password')) ?? expect.unreachable()
  const { access_token } = accounts.openSession(ben)

  accounts = await restart(accounts)
  expect(accounts.renewSession(session.refresh_token)).toMatchObject({ user: { email: 'ann@example.com' } })
  const bens = new Request('http://x/', { headers: { authorization: `Bearer ${access_token}` } })
  expect([accounts.accountOf(bens), accounts.refusalOf(bens)]).toEqual([null, 'session_not_found'])

  // The first restart used up the copy by moving it into place, so a new one is made, this time
  // for the deletion to remove.
  await accounts.keepCopy()
  const setAside = () => readdirSync(folder).filter(name => name.includes('.corrupt-'))
  expect(setAside()).not.toEqual([])
  accounts.delete(ann)
  expect(setAside()).toEqual([])
  accounts = await restart(accounts)
  expect(accounts.find('ann@example.com')).toBeNull()
  accounts.database.close()
})
