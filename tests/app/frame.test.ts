/*
 * Tests the frame around the pages: settings, requests over the bridge, access to the local
 * server, links, crash recovery, logs, start and end. Most tests share one application, whose
 * profile starts with a damaged settings file and whose PATH finds small scripts before the
 * system's programs. What happened is read from outside, through the error logs, the files the
 * scripts write and the process list in /proc. The last two tests start processes of their own,
 * because they need another environment.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import WebSocket from 'ws'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { type App, freePort, launchApp, root, waitForBrowser } from '../support/launch.ts'

declare const pellwyn: Pellwyn

/** Programs that stand in for the system's: the browser that links open in, and the file dialog. */
const programs = mkdtempSync(join(tmpdir(), 'tavrine-programs-'))
const opened = join(programs, 'opened')
/**
 * Writing the same name again replaces the script, which is how a later test changes the answer of
 * the file dialog while the application runs.
 */
function program(name: string, script: string): void {
  const file = join(programs, name)
  writeFileSync(file, `#!/bin/sh\n${script}\n`)
  chmodSync(file, 0o755)
}

let app: App
beforeAll(async () => {
  // Every address is added as a line of its own, so the file shows how often and with what the
  // browser was called.
  program('xdg-open', `echo "$1" >> ${opened}`)
  program('zenity', 'exit 1')
  const profile = mkdtempSync(join(tmpdir(), 'tavrine-app-'))
  // Cut off in the middle of a value, so it cannot be parsed, while the copy beside it is whole.
  writeFileSync(join(profile, 'pellwyn-settings.json'), '{"theme": "li')
  writeFileSync(join(profile, 'pellwyn-settings.json.bak'), '{"theme": "light", "transcriptFontSize": 18}')
  app = await launchApp({ profile, env: { PATH: `${programs}:${process.env.PATH}` } })
})
afterAll(() => app.discard())

const errorLog = () =>
  readdirSync(join(app.profile, 'error-logs'))
    .map(name => readFileSync(join(app.profile, 'error-logs', name), 'utf8'))
    .join('')

test('a damaged settings file costs nothing: its copy is used and the user keeps the rest', async () => {
  const answer = await app.page.evaluate(() => pellwyn.settings.getAll())
  expect(answer).toMatchObject({ success: true, data: { theme: 'light', transcriptFontSize: 18 } })
  expect(await app.page.evaluate(() => document.documentElement.dataset.theme)).toBe('light')
  // The damaged file is set aside under a new name and not thrown away.
  expect(readdirSync(app.profile).some(name => name.startsWith('pellwyn-settings.json.corrupt-'))).toBe(true)
})

test('requests are answered, whatever they hold', async () => {
  const answers = await app.page.evaluate(async () => [
    await pellwyn.settings.set('theme', 'dark'),
    await pellwyn.settings.get('theme'),
    await pellwyn.settings.set(5 as unknown as string, 1),
    await pellwyn.settings.getApiKey('__proto__' as 'llmApiKey'),
    // without its lists the contact would end every later start
    await pellwyn.vault.applyEdit([{ op: 'syncPutEntity', entity: { id: 'person:x', name: 'X' } } as never]),
  ])
  expect(answers).toEqual([
    { success: true },
    { success: true, data: 'dark' },
    { success: false, error: 'Invalid request.' },
    { success: false, error: 'Invalid request.' },
    { success: false, error: 'Invalid request.' },
  ])
})

test('nobody else on the computer gets in', async () => {
  // The command line of the browser carries both the profile and the address of the local server,
  // so the port can be read from it.
  const browser = processes().find(
    ([, line]) => line.includes(app.profile) && line.includes('host-resolver-rules'),
  )
  const port = Number(/127\.0\.0\.1:(\d+)/.exec(browser?.[1] ?? '')?.[1])
  const own = { host: 'tavrine.localhost', cookie: 'start=guess' }
  // Each set comes closer to a real page: nothing, then the right host with a guessed cookie, then
  // a foreign origin as well. All must be refused, for pages, files and sockets alike.
  for (const headers of [{}, own, { ...own, origin: 'http://evil.example' }]) {
    for (const path of ['/', '/bridge.js', '/local-file/etc/passwd']) {
      expect((await rawGet(port, path, headers)).split('\r\n')[0]).toBe('HTTP/1.1 403 Forbidden')
    }
    const socket = new WebSocket(`ws://127.0.0.1:${port}/?window=1`, { headers })
    const [error] = await once(socket, 'error')
    expect(error.message).toBe('Unexpected server response: 403')
  }
})

test('a link opens in the system browser and the page stays', async () => {
  const { page } = app
  await page.evaluate(() => {
    for (const [href, target] of [
      ['https://tavrine.example/blank', '_blank'],
      ['https://tavrine.example/same', '_self'],
      ['file:///etc/passwd', '_blank'],
    ] as const) {
      const link = Object.assign(document.createElement('a'), { href, target })
      document.body.append(link)
      link.click()
    }
    window.open('https://tavrine.example/script')
  })
  // The file does not exist before the first link is opened; reading it then throws, and the poll
  // tries again.
  await expect.poll(() => readFileSync(opened, 'utf8')).toContain('/script')
  // Gives an address that should not be opened, such as the file: link, time to show up.
  await sleep(200)
  // Sorted, because each link starts a process of its own and their order is not certain.
  expect(readFileSync(opened, 'utf8').trim().split('\n').sort()).toEqual([
    'https://tavrine.example/blank',
    'https://tavrine.example/script',
  ])
  expect(page.url()).toMatch(/^http:\/\/tavrine\.localhost\//)
  expect(app.browser.contexts()[0]?.pages()).toHaveLength(1)
})

test('a crashed page comes back by itself, and a reload is told from the first load', async () => {
  await crashPage()
  await expect.poll(errorLog).toContain('renderer process-gone (crashed) — running crash recovery')
  await app.reconnect()
  expect((await app.page.evaluate(() => pellwyn.settings.get('theme'))).success).toBe(true)
  // Loading the page again after a crash must not count as a reload by the user; the real reload
  // below must.
  expect(errorLog()).not.toContain('window reloaded')
  await expect.poll(() => app.page.evaluate(() => history.length)).toBe(1)
  await app.page.reload()
  await expect
    .poll(errorLog)
    .toContain('renderer window reloaded — running crash recovery (was recording=none)')
})

test('the windows come back when the whole browser dies', async () => {
  // Chromium's child processes carry --type= on their command lines, so the one without it is the
  // browser itself.
  const isBrowser = (line: string) => line.includes(app.profile) && line.includes('remote-debugging-pipe')
  const pid = processes().find(([, line]) => isBrowser(line) && !line.includes('--type='))?.[0]
  process.kill(Number(pid), 'SIGKILL')
  await expect.poll(errorLog).toContain('renderer process-gone (browser-crashed)')
  await app.reconnect()
  expect((await app.page.evaluate(() => pellwyn.settings.get('theme'))).success).toBe(true)
})

test('a page that keeps crashing is left alone until the user starts the application again', async () => {
  // How many crashes it takes is left to the application; the loop ends when it says that it gives
  // up.
  while (!app.output.includes('the window keeps crashing')) {
    // Splitting gives one part more than there are entries: two crashes give 3, and after the next
    // one the poll sees 4.
    const crashes = errorLog().split('process-gone').length
    await crashPage()
    await expect.poll(() => errorLog().split('process-gone').length).toBe(crashes + 1)
    await sleep(500)
    // Asked again after the pause, because after the last crash no page comes back to connect to.
    if (!app.output.includes('the window keeps crashing')) await app.reconnect()
  }
  expect(await startAgain()).toEqual([0, null])
  await app.reconnect()
  expect((await app.page.evaluate(() => pellwyn.settings.get('theme'))).success).toBe(true)
})

test('page messages stand in the daily log, and the logs can be exported', async () => {
  await app.page.evaluate(() => console.warn('from the page', { n: 1 }))
  const daily = () =>
    readFileSync(join(app.profile, 'logs', readdirSync(join(app.profile, 'logs'))[0] ?? ''), 'utf8')
  await expect.poll(daily).toMatch(/\] \[INFO\] \[Renderer WARN\] from the page/)
  const exportLog = () => app.page.evaluate(() => pellwyn.debug.exportLog())
  // The zenity script still ends with 1, like a cancelled dialog: no error, but no file either.
  expect(await exportLog()).toEqual({ success: true, data: null })
  const file = join(app.profile, 'export.log')
  program('zenity', `echo ${file}`)
  expect(await exportLog()).toEqual({ success: true, data: file })
  expect(readFileSync(file, 'utf8')).toMatch(
    /===== pellwyn-.*\.log =====[\s\S]*===== error-.*\.jsonl \(errors\) =====/,
  )
})

test('without a browser one sentence says what to install', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'tavrine-app-'))
  // The environment is not inherited, and PATH holds only the folder of Node.js, so no browser is
  // found through it.
  const env = { PATH: dirnameOf(process.execPath), PELLWYN_USERDATA_DIR: profile }
  const start = spawn(process.execPath, [join(root, 'main', 'index.ts')], {
    env,
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  // Set up before the output is read to its end, since the process may exit in the meantime.
  const ended = once(start, 'exit')
  const said = (await start.stderr.toArray()).join('')
  expect(said).toMatch(
    /^Tavrine needs Chromium, Chrome or Edge to show its windows\. Install one with: .+\n$/,
  )
  expect(await ended).toEqual([1, null])
})

test('a signal to everything in a terminal ends the application in order, with nothing left over', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-terminal-'))
  const port = await freePort()
  const started = spawn(process.execPath, [join(root, 'dist', 'main', 'index.js'), '--headless'], {
    // a group of its own, as a terminal gives it
    detached: true,
    stdio: 'ignore',
    env: {
      ...process.env,
      TMPDIR: folder,
      PELLWYN_USERDATA_DIR: join(folder, 'profile'),
      PELLWYN_DEVTOOLS_PORT: String(port),
    },
  })
  const ended = once(started, 'exit')
  // Waits until the browser answers, so that the signal meets an application that is running and
  // not one still starting.
  await (await waitForBrowser(port)).close()
  // A negative number signals the whole group. The child leads a group of its own because it was
  // started detached, so the test runner is not hit.
  process.kill(-started.pid!, 'SIGINT')
  expect(await ended).toEqual([0, null])
  // TMPDIR points to this folder, so a temporary file left behind would stand beside the profile.
  expect(readdirSync(folder)).toEqual(['profile'])
})

async function crashPage(): Promise<void> {
  const session = await app.browser.newBrowserCDPSession()
  const { targetInfos } = await session.send('Target.getTargets')
  const target = targetInfos.find(info => info.type === 'page')
  const { sessionId } = await session.send('Target.attachToTarget', {
    targetId: target?.targetId ?? '',
    flatten: false,
  })
  // Not awaited, and errors are ignored: a page that has just crashed may never answer. Callers
  // wait for the entry in the error log instead.
  session
    .send('Target.sendMessageToTarget', { sessionId, message: '{"id":1,"method":"Page.crash"}' })
    .catch(() => {})
}

/** A second start hands over to the first and ends. */
function startAgain(): Promise<unknown[]> {
  // The shared profile is what leads the second start to the running application.
  const second = spawn(process.execPath, [join(root, 'main', 'index.ts'), 'tavrine://open'], {
    env: { ...process.env, PELLWYN_USERDATA_DIR: app.profile },
    stdio: 'ignore',
  })
  return once(second, 'exit')
}

function processes(): Array<[pid: string, commandLine: string]> {
  return readdirSync('/proc')
    .filter(name => /^\d+$/.test(name))
    .map(pid => {
      try {
        return [pid, readFileSync(`/proc/${pid}/cmdline`, 'utf8')]
      } catch {
        // A process can end between the listing and the reading. Its empty line matches no search.
        return [pid, '']
      }
    })
}

/** A request with whatever host name and headers, as any program can send it. */
async function rawGet(port: number, path: string, headers: Record<string, string>): Promise<string> {
  const { connect } = await import('node:net')
  const socket = connect(port, '127.0.0.1')
  // Headers given by the caller come later and so replace the default host; "tavrine.localhost"
  // takes the place of the address with its port.
  const lines = Object.entries({ host: `127.0.0.1:${port}`, ...headers }).map(
    ([name, value]) => `${name}: ${value}`,
  )
  // "Connection: close" makes the server end the connection after its answer; without that, the
  // reading below would go on waiting.
  socket.write(`GET ${path} HTTP/1.1\r\n${lines.join('\r\n')}\r\nConnection: close\r\n\r\n`)
  return (await socket.toArray()).join('')
}

function dirnameOf(file: string): string {
  // join resolves the "..", so "/usr/bin/node" becomes "/usr/bin".
  return join(file, '..')
}
