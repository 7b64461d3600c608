/*
 * Approaches the application and its local services as others on the same computer might: with raw
 * sockets, wrong tokens, foreign origins and as a different user. The tests share one application,
 * started in Japanese, and rely on the sign-up in the first of them. One test kills the local
 * services, and the ones after it go on with the same application.
 */
import { execFile, execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { statSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { type App, launchApp } from '../support/launch.ts'

declare const pellwyn: Pellwyn

let app: App
beforeAll(async () => {
  app = await launchApp({ env: { LANGUAGE: 'ja', LANG: 'ja_JP.UTF-8', LC_ALL: '' } })
})
afterAll(() => app.discard())

/**
 * Lists the processes whose command line has both this application's profile and the word, so
 * another instance on the computer isn't taken by mistake. The option ww keeps long lines from
 * being cut off.
 */
const processesOfApp = (word: string) =>
  execFileSync('ps', ['-eww', '-o', 'pid,args'], { encoding: 'utf8' })
    .split('\n')
    .filter(line => line.includes(app.profile) && line.includes(word))

/**
 * Asks for an upgrade by hand, returns the status and resets the connection instead of closing it
 * in an orderly way. From "HTTP/1.1 403 Forbidden" the second word, 403, is returned. Lines in
 * "more" must each end with their own line break.
 */
async function upgradeAndReset(port: number, path: string, more = ''): Promise<string> {
  const socket = connect(port, '127.0.0.1')
  socket.write(
    `GET ${path} HTTP/1.1\r\nHost: 127.0.0.1:${port}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n${more}\r\n`,
  )
  const [reply] = await once(socket, 'data')
  socket.resetAndDestroy()
  return String(reply).split(' ')[1]!
}

test('a sign-up right after the start waits for the local services, in the language of the system', async () => {
  const result = await app.page.evaluate(() => pellwyn.auth.signUp('anna@example.com', 'a long password'))
  expect(result).toMatchObject({ success: true })
  await app.page.getByRole('button', { name: '設定' }).first().waitFor()
})

test('refused upgrades end neither the application nor the local services', async () => {
  // The port of the pages is known only from the arguments of the browser process, where the
  // resolver rules name it.
  const pages = Number(/127\.0\.0\.1:(\d+)/.exec(processesOfApp('host-resolver-rules')[0]!)![1])
  const services = Number(new URL(app.services).port)
  const speech = '/speech/transcribe-websocket'
  // One after the other, in the order of the expected list. The same speech path gives 401 without
  // a token and 403 when a foreign origin comes with one.
  expect([
    await upgradeAndReset(pages, '/'),
    await upgradeAndReset(pages, '//'),
    await upgradeAndReset(services, '//'),
    await upgradeAndReset(services, speech),
    await upgradeAndReset(services, speech, 'Authorization: Bearer a\r\nOrigin: https://evil.example\r\n'),
  ]).toEqual(['403', '403', '404', '401', '403'])

  const socket = new WebSocket(`ws://127.0.0.1:${services}${speech}`, {
    headers: { Authorization: 'Bearer a' },
  })
  // Both waits begin together. The open event follows the upgrade so closely that waiting for one
  // after the other could miss it.
  const [[{ socket: wire }]] = await Promise.all([once(socket, 'upgrade'), once(socket, 'open')])
  // Written to the bare connection, past the framing of the WebSocket library. The connection has
  // to close, while the services go on, as the two checks below show.
  wire.write(Buffer.from([0x8f, 0x80, 0, 0, 0, 0]))
  await once(socket, 'close')
  expect(await app.page.evaluate(() => pellwyn.auth.getState())).toMatchObject({ data: { signedIn: true } })
  expect(app.output).not.toContain('[LocalServices] ended')
})

// The tokens are wrong or absent in the first three rows, which gives 401. In the last row the key
// is there, but the foreign origin alone leads to 403.
test.each([
  ['/api/llm/chat', { Authorization: 'Bearer guess' }, 401],
  ['/api/llm/embed', { Authorization: 'Bearer guess' }, 401],
  ['/api/token/soniox', {}, 401],
  ['/backend/auth/v1/signup', { Origin: 'https://evil.example', apikey: 'local' }, 403],
])('%s refuses a stranger', async (path, headers, status) => {
  expect((await fetch(app.services + path, { method: 'POST', headers, body: '{}' })).status).toBe(status)
})

/** What a program of the given user receives for each request that the local services know, and for upgrades. */
async function repliesTo(uid: number, localAddress: string, localPort?: number): Promise<string[]> {
  // Asks the application for the routes, so a new one is covered without a change here.
  const routes = (await (await app.control('routes')).json()) as string[]
  // Runs in a process of its own, because the user is a property of the process. Each request
  // resolves to its first line, or to nothing when the connection is cut. Other errors return
  // their message, so a connection that was never made can't pass for a refused one. Without a
  // localPort the text "undefined" lands in the script, and the system picks a port.
  const script = `
    const { connect } = require('node:net')
    const ask = line => new Promise(resolve => {
      let reply = ''
      const socket = connect({ host: '127.0.0.1', port: ${new URL(app.services).port}, localAddress: '${localAddress}', localPort: ${localPort} })
      socket.on('data', data => { reply += data; socket.destroy() })
      socket.on('error', error => { reply += error.syscall === 'read' || error.syscall === 'write' ? '' : error.message })
      socket.on('close', () => resolve(reply.split('\\r')[0]))
      socket.write(line + ' HTTP/1.1\\r\\nHost: 127.0.0.1\\r\\napikey: local\\r\\nContent-Type: application/x-www-form-urlencoded\\r\\nContent-Length: 2\\r\\n' +
        (line.includes('websocket') ? 'Connection: Upgrade\\r\\nUpgrade: websocket\\r\\n' : '') + '\\r\\n{}')
    })
    Promise.all(${JSON.stringify(localPort ? routes.slice(0, 1) : routes)}.map(ask))
      .then(replies => console.log(JSON.stringify(replies)))`
  // Starts in the root folder, as the other user may not be allowed into the present one.
  const { stdout } = await promisify(execFile)(process.execPath, ['-e', script], { uid, cwd: '/' })
  return JSON.parse(stdout)
}

// only root can play another user
test.runIf(process.getuid?.() === 0)('another user gets nothing from any address', async () => {
  const own = await repliesTo(0, '127.0.0.1')
  // Guards against an empty or short list, with which the comparisons below would pass without
  // having tested anything.
  expect(own.length).toBeGreaterThan(100)
  expect(own.filter(reply => !/^HTTP\/1\.1 \d{3}/.test(reply))).toEqual([])
  const nothing = own.map(() => '')
  expect(await repliesTo(65_534, '127.0.0.1')).toEqual(nothing)
  expect(await repliesTo(65_534, '127.0.0.2')).toEqual(nothing)

  // the port of a connection of ours, from another address
  const ours = connect(Number(new URL(app.services).port), '127.0.0.1')
  await once(ours, 'connect')
  // A port may be used again with a different local address. Whoever is recognised by the port
  // alone would be taken for the owner of our connection here.
  expect(await repliesTo(65_534, '127.0.0.2', ours.localPort)).toEqual([''])
  // The same address and port used by root get an answer, so the silence before is due to the user
  // and not to the address.
  expect(await repliesTo(0, '127.0.0.2', ours.localPort)).toEqual([expect.stringContaining('HTTP/1.1')])
  ours.destroy()
})

test('the port of the local services is never free, also while they are down', async () => {
  // parseInt reads the process number at the start of the line and stops at the space behind it.
  process.kill(Number.parseInt(processesOfApp('local-services/main.ts')[0]!, 10), 'SIGKILL')
  await expect.poll(() => app.output).toContain('[LocalServices] ended')
  // Only the error is waited for. If the port were free, listening would succeed and the test
  // would run into its time limit.
  const [error] = await once(createServer().listen(Number(new URL(app.services).port), '127.0.0.1'), 'error')
  expect(error.code).toBe('EADDRINUSE')
  // Also shows that requests are answered again after the end of the killed process.
  expect((await app.control('requests')).status).toBe(200)
})

test('other users of the computer cannot read a meeting', async () => {
  const saved = await app.page.evaluate(() => {
    const about = { title: 'Plan', date: '2026-03-01T09:30:00.000Z', duration_seconds: 9 }
    return pellwyn.files.saveMeeting(
      'm1',
      { meeting_id: 'm1', ...about, languages_detected: [], speakers: [] },
      [],
    )
  })
  // The mask leaves the nine permission bits and drops the kind of file: 0o40700 becomes 0o700,
  // everything for the owner and nothing for others.
  expect(saved.success && statSync(saved.data).mode & 0o777).toBe(0o700)
})

test("the browser's shortcuts and menu are off, and text fields still cut and paste", async () => {
  const { page } = app
  // dispatchEvent returns false when a listener has prevented the default, so true stands for a
  // blocked key. The Cyrillic letter has the place of W on the keyboard and must be blocked by
  // that place; Ctrl+V is let through.
  const blocked = await page.evaluate(() =>
    [
      { key: 'F5' },
      { key: 'F12' },
      { key: 'r', ctrlKey: true },
      { key: 'w', ctrlKey: true },
      { key: 'ц', code: 'KeyW', ctrlKey: true },
      { key: 'v', ctrlKey: true },
    ].map(
      init =>
        !document.body.dispatchEvent(
          new KeyboardEvent('keydown', { ...init, bubbles: true, cancelable: true }),
        ),
    ),
  )
  expect(blocked).toEqual([true, true, true, true, true, false])

  // An open dialog can keep input from the rest of the page, so the field goes into it if there is
  // one.
  await page.evaluate(() => {
    const field = Object.assign(document.createElement('input'), { id: 'field', value: 'harbour' })
    field.style.cssText = 'position: fixed; top: 0; left: 0; z-index: 99999; pointer-events: auto'
    ;(document.querySelector('dialog[open], [role=dialog]') ?? document.body).append(field)
  })
  const field = page.locator('#field')
  // Cutting comes first, as it empties the field and fills the clipboard from which the second
  // step gets "harbour" back. The names of the items are Japanese because the application was
  // started in that language.
  for (const [item, value] of [
    ['切り取り', ''],
    ['貼り付け', 'harbour'],
  ] as const) {
    await field.selectText()
    await field.dispatchEvent('contextmenu', { bubbles: true })
    await page.getByText(item, { exact: true }).click()
    await expect.poll(() => field.inputValue()).toBe(value)
  }
})
