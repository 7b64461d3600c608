/*
 * Measures the delays a user of dictation would notice, and what the helper process costs while
 * idle. The two delays come from a running application that dictates into a terminal, using its
 * log and the times kept for the speech connections. The idle figure needs just a virtual desktop
 * and the helper, and reads processor time from the system.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { DictatingApp, RIGHT_CTRL } from '../support/dictating-app.ts'
import { HelperProcess } from '../support/helper-process.ts'
import { until, VirtualDesktop } from '../support/virtual-desktop.ts'
import { type Measure, middle, quietest } from './measure.ts'

declare const pellwyn: Pellwyn

const TRIES = 7
/** Nobody begins to speak sooner after pressing a key. */
const REACTION_MS = 200
const IDLE_MS = 3000

async function withDictation<T>(work: (user: DictatingApp) => Promise<T>): Promise<T> {
  const user = await DictatingApp.start()
  try {
    // Dictation is switched on and ready before the work starts, and the extra second keeps the
    // start's own load out of the figures.
    await user.app.page.evaluate(() => pellwyn.dictation.enable(true))
    await user.ready()
    await sleep(1000)
    return await work(user)
  } finally {
    await user.close()
  }
}

/** The figure of that name in the log of each dictation. */
const logged = (user: DictatingApp, name: string) =>
  [...user.app.output.matchAll(new RegExp(` ${name}=(\\d+)`, 'g'))].map(found => Number(found[1]))

async function lastWordToField(user: DictatingApp): Promise<number> {
  const terminal = await user.openTerminal()
  const times: number[] = []
  for (let i = 0; i < TRIES; i++) {
    await user.script(`word ${i}`)
    await user.begin()
    await sleep(600)
    // Not awaited yet, because the text may arrive before the key command has returned, and the
    // time of its arrival is what counts.
    const pressed = user.desktop.keys(`key ${RIGHT_CTRL}`)
    await until(() => terminal.typed().endsWith(`word ${i}`))
    const typedAt = Date.now()
    // Round i needs i + 1 log entries, so the dictation is complete before its connection is read
    // and the next round begins.
    await Promise.all([pressed, until(() => logged(user, 'endToFinMs').length > i)])
    const connections = (await (await user.app.control('speech-connections')).json()) as Array<{
      finishedAt: number
    }>
    // The last connection belongs to this round; if it finished at 5000 and the text was seen at
    // 5080, the round counts 80 ms.
    times.push(typedAt - (connections.at(-1)?.finishedAt ?? 0))
  }
  return middle(times)
}

/** How long after each key press the first 20 ms of sound had been recorded. */
async function deafAfterPress(user: DictatingApp): Promise<number[]> {
  await user.openTerminal()
  for (let i = 0; i < TRIES; i++) {
    await user.script('hello')
    await user.begin()
    // The pause and the key go in one command, so the desktop does the waiting between them.
    await user.desktop.keys(`sleep 0.6 key ${RIGHT_CTRL}`)
    await until(() => logged(user, 'firstAudioMs').length > i)
    await sleep(1000)
  }
  // The log keeps the figures of all rounds, so one reading at the end is enough.
  return logged(user, 'firstAudioMs')
}

export const measures: Measure[] = [
  {
    name: "from the service's last word to the text in another program, against 100 ms",
    limit: 1,
    // The ratio is the delay over 100 ms: 80 ms gives 0.8 and passes the limit of 1.
    async run() {
      const ms = await withDictation(lastWordToField)
      return { ratio: ms / 100, detail: `${ms} ms` }
    },
  },
  {
    name: `from the key press to the first recorded frame, against a reaction of ${REACTION_MS} ms`,
    limit: 1,
    async run() {
      const times = await withDictation(deafAfterPress)
      return { ratio: middle(times) / REACTION_MS, detail: `${middle(times)} ms, of ${times.join(', ')}` }
    },
  },
  {
    name: "an idle helper's share of a core",
    limit: 0.0001,
    async run() {
      const desktop = await VirtualDesktop.start()
      const helper = new HelperProcess(desktop)
      // Waiting for an answer makes sure that the helper is up before its threads are read.
      await helper.ask({ cmd: 'permissions' })
      const threads = `/proc/${helper.process.pid}/task`
      // Sums over the threads the first number of schedstat, the time spent on a processor in
      // nanoseconds; parseInt stops at the space after it. 250000000 becomes 250 ms.
      const usedMs = () =>
        readdirSync(threads).reduce(
          (sum, id) => sum + Number.parseInt(readFileSync(`${threads}/${id}/schedstat`, 'utf8'), 10) / 1e6,
          0,
        )
      // the runtime collects the start's garbage now and then in its first half minute
      const used = await quietest(async () => {
        const before = usedMs()
        await sleep(IDLE_MS)
        return usedMs() - before
      })
      await desktop.close()
      // The limit of 0.0001 leaves 0.3 ms of work in the 3 seconds.
      return { ratio: used / IDLE_MS, detail: `${used.toFixed(2)} ms in ${IDLE_MS / 1000} s` }
    },
  },
]
