import { execFileSync } from 'node:child_process'
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { once } from 'node:events'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { AutoUpdater } from '../../platform/updates/auto-updater.ts'
import { launchApp, root } from './launch.ts'

declare const pellwyn: Pellwyn

/** An installed application of version 1.0.0, and a feed on this computer that offers what `publish` is given. */
async function install() {
  const home = mkdtempSync(join(tmpdir(), 'update-'))
  const [installed, next] = [join(home, 'app'), join(home, 'next')]
  const keys = generateKeyPairSync('ed25519')
  const files = new Map<string, string | Buffer>()
  const requests: string[] = []
  const server = createServer(({ url = '' }, response) => {
    requests.push(url)
    response.end(files.get(url))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed.json`
  for (const [folder, version] of [
    [installed, '1.0.0'],
    [next, '1.3.72'],
  ] as const) {
    mkdirSync(folder)
    writeFileSync(join(folder, 'package.json'), JSON.stringify({ type: 'module', version }))
    writeFileSync(
      join(folder, 'update-feed.json'),
      JSON.stringify({ url, publicKey: keys.publicKey.export({ type: 'spki', format: 'pem' }) }),
    )
  }
  const publish = ({ version = '1.3.72', key = keys.privateKey, file = {}, tar = ['.'] } = {}) => {
    const archive = execFileSync('tar', ['-czPf', '-', ...tar], { cwd: next, maxBuffer: 2 ** 30 })
    const sha256 = createHash('sha256').update(archive).digest('hex')
    const release = JSON.stringify({
      version,
      file: { url: 'app.tar.gz', size: archive.length, sha256, ...file },
    })
    files.set('/app.tar.gz', archive)
    files.set(
      '/feed.json',
      JSON.stringify({ release, signature: sign(null, Buffer.from(release), key).toString('base64') }),
    )
  }
  const installedVersion = () => JSON.parse(readFileSync(join(installed, 'package.json'), 'utf8')).version
  return { home, installed, next, publish, requests, installedVersion }
}

test.each([
  ['a wrong signature', { key: generateKeyPairSync('ed25519').privateKey }, 'wrong signature'],
  ['a wrong hash', { file: { sha256: '0' } }, 'hash is wrong'],
  ['more bytes than announced', { file: { size: 9 } }, 'larger than announced'],
  ['another version inside', { version: '2.0.0' }, 'holds version 1.3.72'],
  [
    'a path that leaves the folder',
    { tar: ['--transform=s,update-feed,../escaped,', 'package.json', 'update-feed.json'] },
    'could not be unpacked',
  ],
  ['no packages', { tar: ['package.json'] }, 'it has no node_modules'],
  ['a plain http address', { file: { url: 'http://updates.example/a' } }, 'https only'],
])('an update with %s changes nothing', async (_, release, message) => {
  const { home, installed, publish } = await install()
  mkdirSync(join(installed, 'node_modules'))
  publish(release)
  const updater = new AutoUpdater(installed, '1.0.0')
  const updating = updater
    .check()
    .then(info => updater.download(info!, new AbortController().signal, () => {}))
  await expect(updating).rejects.toThrow(message)
  expect(readdirSync(home)).toEqual(['app', 'next'])
})

test('an older version is no update, a checkout asks for none, and a failed swap is undone', async () => {
  const { installed, publish, requests, installedVersion } = await install()
  const updater = new AutoUpdater(installed, '1.0.0')
  publish({ version: '0.9.12' })
  expect(await updater.check()).toBeNull()
  publish()
  mkdirSync(join(installed, '.git'))
  expect([await updater.check(), requests]).toEqual([null, ['/feed.json']])
  expect(() => updater.install()).toThrow('ENOENT')
  expect(installedVersion()).toBe('1.0.0')
})

test('a first run in a fresh home folder, then an update from the feed, a restart and the news', async () => {
  const { home, installed, next, publish, installedVersion } = await install()
  for (const folder of [installed, next]) {
    for (const name of [
      'bridge',
      'common',
      'local-services',
      'main',
      'platform',
      'resources',
      'dist/main',
      'dist/pages',
    ]) {
      if (existsSync(join(root, name))) cpSync(join(root, name), join(folder, name), { recursive: true })
    }
  }
  // found from both copies
  symlinkSync(join(root, 'node_modules'), join(home, 'node_modules'))
  publish()
  const profile = join(home, 'config', 'Tavrine')
  const env = {
    PELLWYN_USERDATA_DIR: '',
    HOME: home,
    XDG_CONFIG_HOME: join(home, 'config'),
    XDG_DATA_HOME: join(home, 'data'),
  }
  const app = await launchApp({ profile, env, folder: installed })
  onTestFinished(async () => {
    await app.quit()
    // the restarted application is nobody's child
    const pids = () =>
      execFileSync('ps', ['-eww', '-o', 'pid,args'], { encoding: 'utf8' })
        .split('\n')
        .filter(line => line.includes(join(installed, 'main')))
    for (const line of pids()) process.kill(Number.parseInt(line, 10))
    await expect.poll(pids).toEqual([])
    rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  })
  const button = (name: string) => app.page.getByRole('button', { name, exact: true })

  await app.page.evaluate(() => pellwyn.auth.signUp('anna@example.com', 'a long password'))
  await button('Got it').click()
  await app.page.getByRole('checkbox', { name: 'Japanese' }).check()
  await button('Save').click()
  expect(await app.page.evaluate(() => pellwyn.settings.get('primaryLanguages'))).toMatchObject({
    data: ['ja'],
  })
  const counted = async () => (await fetch(`${app.services}/control/requests`)).text()
  await expect.poll(counted).toMatch(/App First Launch.*Sign-In Completed/)
  await expect.poll(counted).toContain('First Sign-In')

  await app.page.evaluate(() => pellwyn.updater.check())
  const banner = (await button('Restart & install').boundingBox())!
  expect((await app.page.getByRole('main').boundingBox())!.y).toBeGreaterThan(banner.y + banner.height)
  const exited = once(app.process, 'exit')
  await button('Restart & install').dispatchEvent('click')
  await exited
  expect(installedVersion()).toBe('1.3.72')
  await app.reconnect(true)
  await app.page.getByText('Updated to version 1.3.72').waitFor()
  expect(await app.page.getByText('How Tavrine handles your data').count()).toBe(0)
}, 120_000)
