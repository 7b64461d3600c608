/*
 * The updater is driven against a signed feed served from this computer, first with its classes
 * alone and finally through the whole application. `install` builds two folders, the installed
 * version and the next one, and its `publish` packs the next one as it is at that moment. A test
 * therefore changes `next` first, then publishes, then checks, downloads and installs. The tests
 * cover refused releases, an installation cut off at any step, files that must survive, and a real
 * restart into the new version.
 */
import { execFileSync } from 'node:child_process'
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { once } from 'node:events'
import fs, {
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
import { syncBuiltinESMExports } from 'node:module'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { AutoUpdater } from '../../platform/updates/auto-updater.ts'
import { finishInstall } from '../../platform/updates/finish-install.ts'
import { launchApp, root } from '../support/launch.ts'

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
    if (url === '/cut') {
      // Nine bytes are announced, four are sent and then the connection is destroyed, so the
      // client sees a download that ends halfway.
      response.writeHead(200, { 'Content-Length': 9 }).write('half')
      return void setTimeout(() => response.destroy(), 20)
    }
    response.end(files.get(url))
  })
  // Port 0 lets the system choose a free port, so the feed's address is known only after the
  // server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed.json`
  for (const [folder, version] of [
    [installed, '1.0.0'],
    [next, '1.3.72'],
  ] as const) {
    mkdirSync(folder)
    const scripts = { start: 'node scripts/run.mjs start' }
    writeFileSync(join(folder, 'package.json'), JSON.stringify({ type: 'module', version, scripts }))
    writeFileSync(
      join(folder, 'update-feed.json'),
      JSON.stringify({ url, publicKey: keys.publicKey.export({ type: 'spki', format: 'pem' }) }),
    )
  }
  // The defaults make a valid release, and an argument spoils one aspect of it. `version` changes
  // only what the feed announces; the archive keeps the version in `next`, so `2.0.0` is announced
  // while 1.3.72 is inside.
  const publish = ({
    version = '1.3.72',
    key = keys.privateKey,
    file = {},
    tar = ['.'],
    releaseNotes = '',
  } = {}) => {
    // `-P` keeps names that start with `../`, which the case with the escaping path needs. The
    // large `maxBuffer` is there because the archive arrives on stdout, where the default limit is
    // far too small for a whole application.
    const archive = execFileSync('tar', ['-czPf', '-', ...tar], { cwd: next, maxBuffer: 2 ** 30 })
    const sha256 = createHash('sha256').update(archive).digest('hex')
    // The release is signed as a string and travels in the feed as that same string, so the
    // signature is checked against the same bytes. Fields in `file` come last and override the
    // computed ones.
    const release = JSON.stringify({
      version,
      releaseNotes,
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
  ['a connection that ends halfway', { file: { url: 'cut' } }, 'network error'],
  ['a plain http address', { file: { url: 'http://updates.example/a' } }, 'https only'],
])('an update with %s changes nothing', async (_, release, message) => {
  const { home, installed, publish } = await install()
  mkdirSync(join(installed, 'node_modules'))
  publish(release)
  const updater = new AutoUpdater(installed, '1.0.0')
  const updating = updater
    .check()
    .then(info => updater.download(info!, new AbortController().signal, () => {}))
  // Checking and downloading are one chain because a release may be refused at either step. The
  // two listings then catch leftovers of the download and any file that got out of the folder.
  await expect(updating).rejects.toThrow(message)
  expect(readdirSync(home)).toEqual(['app', 'next'])
  expect(readdirSync(installed)).toEqual(['node_modules', 'package.json', 'update-feed.json'])
})

test('an older version is no update, and a checkout asks for none', async () => {
  const { installed, publish, requests } = await install()
  const updater = new AutoUpdater(installed, '1.0.0')
  publish({ version: '0.9.12' })
  expect(await updater.check()).toBeNull()
  publish()
  mkdirSync(join(installed, '.git'))
  // The second release is newer, so the null comes from the `.git` folder. The log still holds one
  // request, that of the first check.
  expect([await updater.check(), requests]).toEqual([null, ['/feed.json']])
})

test('an installation that is cut off anywhere starts, goes on, and leaves what it did not bring', async () => {
  const write = (folder: string, files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(dirname(join(folder, name)), { recursive: true })
      writeFileSync(join(folder, name), text)
    }
  }
  // Maps relative paths to contents, so two states of a folder can be compared as a whole.
  const contentOf = (folder: string) =>
    Object.fromEntries(
      readdirSync(folder, { recursive: true, withFileTypes: true })
        .filter(entry => !entry.isDirectory())
        .map(entry => relative(folder, join(entry.parentPath, entry.name)))
        // leftovers, which the next check removes
        .filter(path => !path.startsWith('.update'))
        .map(path => [path, readFileSync(join(folder, path), 'utf8')]),
    )
  // These files are needed to start the application and finish the installation, so they have to
  // exist at whatever point it is cut off.
  const started = [
    'package.json',
    'scripts/run.mjs',
    'scripts/finish-install.ts',
    'node_modules/node/bin/node',
  ]
  // Skips `package.json`, which `install` has already written with the right version.
  const program = (text: string) => Object.fromEntries(started.slice(1).map(name => [name, text]))
  // None of these is part of the new version, so an update must keep them whether or not it is
  // interrupted.
  const users = {
    'hosts.json': '{}',
    'one/meeting.json': 'mine',
    'resources/diarization/voice.onnx': 'fetched',
  }
  const calls = ['renameSync', 'mkdirSync', 'rmSync'] as const
  let finished = false
  // Round 0 fails at the first file operation, round 1 lets one through, and so on until the
  // installation completes. Each round starts from a fresh folder.
  for (let allowed = 0; !finished; allowed++) {
    const { installed, next, publish } = await install()
    // Package `b` moves from inside `a` to the top level. The nested copy has to disappear, or the
    // result would match neither state.
    write(installed, { ...program('old'), ...users, 'node_modules/a/node_modules/b/index.js': 'old' })
    write(next, { ...program('new'), 'node_modules/a/index.js': 'new', 'node_modules/b/index.js': 'new' })
    publish()
    const [before, after] = [contentOf(installed), { ...contentOf(next), ...users }]
    const updater = new AutoUpdater(installed, '1.0.0')
    // Downloading comes before the mocks, so that only the operations of the installation are
    // counted.
    await updater.download((await updater.check())!, new AbortController().signal, () => {})

    let count = 0
    for (const call of calls) {
      const original = fs[call] as (...args: unknown[]) => unknown
      vi.spyOn(fs, call).mockImplementation((...args: unknown[]) => {
        // The three functions share one counter, and once it reaches the limit all later calls
        // fail too. Like a killed process, the updater gets no chance to tidy up with them.
        if (count++ >= allowed) throw new Error('killed')
        return original(...args) as undefined
      })
    }
    // Modules that import these functions by name keep the originals until the exports are
    // synchronised. The same call is needed again after the mocks are restored.
    syncBuiltinESMExports()
    try {
      updater.install()
      finished = true
    } catch (error) {
      expect(String(error)).toContain('killed')
    }
    vi.restoreAllMocks()
    syncBuiltinESMExports()
    // This is checked before `finishInstall` repairs anything, because a cut-off installation has
    // to be startable in order to repair itself.
    for (const name of started) expect(existsSync(join(installed, name)), name).toBe(true)
    finishInstall(installed)
    // The result must be entirely the old state or entirely the new one, never a mixture.
    expect([before, after]).toContainEqual(contentOf(installed))
  }
})

test.each(['dist/main/', 'node_modules/', 'node_modules/@someone/'])(
  'what an old version had in %s stays for one that still runs, until the next update',
  async place => {
    const { installed, next, publish } = await install()
    // A release without `node_modules` is refused, so the case for `dist/main/` needs an empty
    // one.
    mkdirSync(join(next, 'node_modules'))
    const update = async (name: string) => {
      rmSync(join(next, place), { recursive: true, force: true })
      mkdirSync(join(next, place, name), { recursive: true })
      writeFileSync(join(next, place, name, 'index.js'), '')
      publish()
      // The updater is told 1.0.0 each time, so the same 1.3.72 counts as newer in all three
      // rounds.
      const updater = new AutoUpdater(installed, '1.0.0')
      await updater.download((await updater.check())!, new AbortController().signal, () => {})
      updater.install()
      return ['a', 'b', 'c'].filter(each => existsSync(join(installed, place, each, 'index.js')))
    }
    expect(await update('a')).toEqual(['a'])
    // `b` brings no `a` of its own, yet `a` stays for a program still running from it. The update
    // to `c` then removes `a` and keeps `b`.
    expect(await update('b')).toEqual(['a', 'b'])
    expect(await update('c')).toEqual(['b', 'c'])
  },
)

test('packages that the folder only links to stay as they are', async () => {
  const { home, installed, next, publish } = await install()
  mkdirSync(join(home, 'shared'))
  writeFileSync(join(home, 'shared', 'index.js'), 'old')
  symlinkSync(join(home, 'shared'), join(installed, 'node_modules'))
  mkdirSync(join(next, 'node_modules'))
  writeFileSync(join(next, 'node_modules', 'index.js'), 'new')
  publish()
  const updater = new AutoUpdater(installed, '1.0.0')
  await updater.download((await updater.check())!, new AbortController().signal, () => {})
  updater.install()
  const index = (folder: string) => readFileSync(join(folder, 'index.js'), 'utf8')
  // The new packages must take the place of the link; writing through it would change the shared
  // folder, which may serve others.
  expect([index(join(home, 'shared')), index(join(installed, 'node_modules'))]).toEqual(['old', 'new'])
})

test('a first run in a fresh home folder, then two updates, a restart and the news', async () => {
  const { home, installed, next, publish, installedVersion } = await install()
  for (const folder of [installed, next]) {
    for (const name of [
      'bridge',
      'common',
      'local-services',
      'main',
      'platform',
      'renderer',
      'resources',
      'scripts',
      'vite.config.ts',
      'dist',
    ]) {
      if (existsSync(join(root, name))) cpSync(join(root, name), join(folder, name), { recursive: true })
    }
    const node = join(folder, 'node_modules', 'node', 'bin', 'node')
    mkdirSync(dirname(node), { recursive: true })
    // `exec` replaces the shell with the Node that runs this test, so the process keeps its id and
    // passes on its arguments.
    writeFileSync(node, `#!/bin/sh\nexec '${process.execPath}' "$@"\n`, { mode: 0o755 })
  }
  // found from both copies
  symlinkSync(join(root, 'node_modules'), join(home, 'node_modules'))
  publish()
  // the user keeps everything in the application's folder
  const profile = join(installed, 'config', 'Tavrine')
  writeFileSync(join(installed, 'hosts.json'), '{}')
  const env = {
    PELLWYN_USERDATA_DIR: '',
    DISPLAY: '',
    TAVRINE_HOSTS: 'hosts.json',
    // without one, nobody is asked for their languages
    TAVRINE_SPEECH_KEY: 'key',
    HOME: home,
    XDG_CONFIG_HOME: join(installed, 'config'),
    XDG_DATA_HOME: join(home, 'data'),
  }
  // a restarted application is nobody's child
  const end = async () => {
    // The restarted app is recognised by its path in the process list; `-ww` keeps long command
    // lines from being cut. `parseInt` reads the id at the start of the line and ignores the rest.
    const pids = () =>
      execFileSync('ps', ['-eww', '-o', 'pid,args'], { encoding: 'utf8' })
        .split('\n')
        .filter(line => line.includes(join(installed, 'dist', 'main')))
    for (const line of pids()) process.kill(Number.parseInt(line, 10))
    await expect.poll(pids).toEqual([])
  }
  let app = await launchApp({ profile, env, folder: installed })
  onTestFinished(async () => {
    await app.quit()
    await end()
    rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  })
  // Looks up `app.page` on each call, so it also works after reconnecting and relaunching.
  const button = (name: string) => app.page.getByRole('button', { name, exact: true })

  const counted = async () => (await app.control('requests')).text()
  await app.page.evaluate(() => pellwyn.auth.signUp('anna@example.com', 'a long password'))
  await button('Got it').click()
  await app.page.getByRole('checkbox', { name: 'Japanese' }).check()
  await button('Save').click()
  expect(await app.page.evaluate(() => pellwyn.settings.get('primaryLanguages'))).toMatchObject({
    data: ['ja'],
  })
  // reports of the launch itself may give up before the local services are ready
  await expect.poll(counted).toContain('Sign-In Completed')
  await expect.poll(counted).toContain('First Sign-In')

  await app.page.evaluate(() => pellwyn.updater.check())
  const banner = (await button('Restart & install').boundingBox())!
  // The page's content has to start below the banner, so that nothing is covered by it.
  expect((await app.page.getByRole('main').boundingBox())!.y).toBeGreaterThan(banner.y + banner.height)
  await app.page.reload()
  // The listener is attached before the click, or a quick exit could be missed.
  const exited = once(app.process, 'exit')
  await button('Restart & install').dispatchEvent('click')
  await exited
  // The new version must be on disk by the time the old process is gone. The restarted app is not
  // its child, so the test has to reconnect to it.
  expect(installedVersion()).toBe('1.3.72')
  await app.reconnect(true)
  await app.page.getByText('Updated to version 1.3.72').waitFor()
  expect(await app.page.getByText('How Tavrine handles your data').count()).toBe(0)
  // without a display there is nothing to dictate into
  expect(await app.page.getByRole('navigation').getByText('Dictation').count()).toBe(0)
  expect(await app.page.getByText('New: Dictation').count()).toBe(0)

  // The version inside the archive must match the announced one, or the updater refuses the
  // release.
  writeFileSync(
    join(next, 'package.json'),
    readFileSync(join(next, 'package.json'), 'utf8').replace('1.3.72', '1.4.0'),
  )
  publish({ version: '1.4.0', releaseNotes: '[required]' })
  await app.page.evaluate(() => pellwyn.updater.check())
  // a page that opens only now
  await app.page.reload()
  await app.page.getByRole('dialog').getByText('Update 1.4.0 downloaded and ready to install.').waitFor()
  // Nobody presses the install button this time: the app is simply ended, and the next launch has
  // to come up as 1.4.0.
  await end()
  app = await launchApp({ profile, env, folder: installed })
  expect(installedVersion()).toBe('1.4.0')
  // The account and the hosts file lie inside the folder that was updated twice, so both must have
  // survived.
  expect(await app.page.evaluate(() => pellwyn.auth.getState())).toMatchObject({
    data: { email: 'anna@example.com' },
  })
  expect(readdirSync(installed)).toContain('hosts.json')
  expect(readdirSync(home)).not.toContain('app.previous')
})
