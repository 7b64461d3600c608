import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { watch } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { KeyedLock } from '../main/basics/keyed-lock.ts'

// npm run dev: the application, whose pages are rebuilt and reloaded when their sources change

const SETTLE_MS = 150
const root = join(import.meta.dirname, '..')
const port = process.env.PELLWYN_DEVTOOLS_PORT ?? '9333'
const run = (program: string, args: string[] = []) =>
  spawn(process.execPath, [join(root, program), ...args], {
    stdio: 'inherit',
    env: { ...process.env, PELLWYN_DEVTOOLS_PORT: port },
  })

const app = run('main/index.ts', process.argv.slice(2)).on('exit', code => process.exit(code))
// without us the application would go on after its terminal has closed, and keep the next one from starting
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => app.kill())

const builds = new KeyedLock()
let timer: NodeJS.Timeout | undefined
for (const folder of ['renderer', 'bridge', 'common']) {
  watch(join(root, folder), { recursive: true }, () => {
    clearTimeout(timer)
    timer = setTimeout(() => builds.run('pages', rebuild).catch(console.error), SETTLE_MS)
  })
}

async function rebuild(): Promise<void> {
  const [code] = await once(run('scripts/build.ts', ['--pages']), 'exit')
  if (code !== 0) return
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  for (const page of browser.contexts().flatMap(context => context.pages())) await page.reload()
  await browser.close()
  console.log('Pages reloaded.')
}
