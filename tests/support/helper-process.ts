import type { ChildProcess } from 'node:child_process'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import {
  type DictationHelperCommand,
  type DictationHelperEvent,
  parseHelperEvent,
} from '../../common/dictation/helper-protocol.ts'
import { root } from './launch.ts'
import { until, type VirtualDesktop } from './virtual-desktop.ts'

/** The real helper on its own, spoken to as the application does. */
export class HelperProcess {
  readonly events: DictationHelperEvent[] = []
  readonly process: ChildProcess

  constructor(desktop: VirtualDesktop) {
    this.process = desktop.spawn(process.execPath, join(root, 'resources', 'dictate-helper', 'main.ts'))
    createInterface({ input: this.process.stdout! }).on('line', line =>
      this.events.push(parseHelperEvent(line)!),
    )
  }

  send(command: DictationHelperCommand): void {
    this.events.length = 0
    this.process.stdin?.write(`${JSON.stringify(command)}\n`)
  }

  /** Returns the first answer; what an earlier question for the context still brings is none. */
  ask(command: DictationHelperCommand): Promise<DictationHelperEvent> {
    this.send(command)
    const others = command.cmd === 'context' ? ['ready'] : ['ready', 'context']
    return until(() => this.events.find(event => !others.includes(event.evt)), command.cmd)
  }

  /** With what the field's program told. */
  async context(): Promise<DictationHelperEvent | undefined> {
    await this.ask({ cmd: 'context' })
    const { events } = this
    const deadline = Date.now() + 1500
    await until(() => events.length > 1 || Date.now() > deadline)
    return events.at(-1)
  }
}
