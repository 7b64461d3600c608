/*
 * Follows the login item that the application writes for itself through three starts: one with
 * hosts given, one without, and one by the command in the item. The local services run as a
 * separate process, so they and the account outlive each start. The order matters, because each
 * start works on the profile and the item that the one before has left.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { freePort, launchApp, root, waitForBrowser } from '../support/launch.ts'

declare const pellwyn: Pellwyn

test('the login item starts with the same hosts and no key, and a start without them keeps the sign-in', async () => {
  const home = mkdtempSync(join(tmpdir(), 'tavrine-home-'))
  const services = spawn(
    process.execPath,
    [join(root, 'local-services', 'main.ts'), '--data', join(home, 'services')],
    { stdio: ['pipe', 'pipe', 'inherit'] },
  )
  // The first output of the services is kept as the hosts file that the first start is pointed to.
  const [line] = await once(services.stdout, 'data')
  writeFileSync(join(home, 'hosts.json'), String(line))
  const profile = join(home, '.config', 'Tavrine')
  const env = { HOME: home, XDG_CONFIG_HOME: '', XDG_DATA_HOME: '', PELLWYN_USERDATA_DIR: '' }
  // Passed to page.evaluate as it is, so it may use nothing but the globals of the page.
  const signedIn = () => pellwyn.auth.getState().then(answer => answer.success && answer.data.signedIn)

  const first = await launchApp({
    profile,
    env: { ...env, TAVRINE_HOSTS: join(home, 'hosts.json'), TAVRINE_SPEECH_KEY: 'a-secret-key' },
  })
  onTestFinished(async () => {
    await first.quit()
    services.kill()
    rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  })
  await first.page.evaluate(() => pellwyn.auth.signUp('ann@example.org', 'a long password'))
  await first.page.evaluate(() => pellwyn.dictation.setSettings({ enabled: true, launchAtLogin: true }))
  const itemFile = join(home, '.config', 'autostart', 'tavrine.desktop')
  const item = () => readFileSync(itemFile, 'utf8')
  await expect.poll(item).toContain(`TAVRINE_HOSTS=${join(home, 'hosts.json')}`)
  // The item is a plain file in the home folder. It has to name the hosts but must not contain the
  // key that stood in the same environment.
  expect(item()).not.toContain('a-secret-key')
  await first.quit()

  // Sets the file's time back to 1970. A later time then proves that the next start has written
  // the item again, although the content may be the same.
  utimesSync(itemFile, 0, 0)
  const without = await launchApp({ profile, env })
  // Without the hosts of the first start nobody is signed in. The last check shows that this
  // hasn't erased the stored sign-in.
  expect(await without.page.evaluate(signedIn)).toBe(false)
  await expect.poll(() => statSync(itemFile).mtimeMs).toBeGreaterThan(0)
  await without.quit()
  // Read after the start without hosts, so the command is the rewritten one, and it still has to
  // bring the hosts along.
  const [, command = ''] = /^Exec=(.*)$/m.exec(item()) ?? []

  const port = await freePort()
  const options = {
    shell: true,
    env: { ...process.env, ...env, PELLWYN_DEVTOOLS_PORT: String(port) },
  }
  // there while it runs, and after the end of the one before
  const running = join(profile, 'running')
  rmSync(running, { force: true })
  // The item's command is a line for a shell. With exec the application takes the shell's place,
  // so kill reaches the application itself.
  const atLogin = spawn(`exec ${command} --control --headless`, options)
  const ended = once(atLogin, 'exit')
  onTestFinished(async () => {
    atLogin.kill()
    await ended
  })
  await expect.poll(() => existsSync(running)).toBe(true)
  // A second start with the same profile must end by itself with a message, as spawnSync returns
  // only when the program has ended.
  const second = spawnSync(process.execPath, [join(root, 'dist', 'main', 'index.js')], {
    ...options,
    shell: false,
  })
  expect(String(second.stdout)).toContain('running already')
  const browser = await waitForBrowser(port)
  await expect.poll(() => browser.contexts()[0]?.pages().length).toBeGreaterThan(0)
  const page = browser.contexts()[0]!.pages()[0]!
  await page.getByRole('button', { name: 'New meeting' }).first().waitFor()
  // The environment of this start names no hosts, so the sign-in can only be back because the
  // command does.
  expect(await page.evaluate(signedIn)).toBe(true)
  await browser.close()
})
