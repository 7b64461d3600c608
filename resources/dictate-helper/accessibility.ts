import dbus, { type Message, type MessageBus, Variant } from 'dbus-native'
import { messageOf } from '../../common/values.ts'
import { Accessible, STATE } from './accessible.ts'
import { Field } from './field.ts'

const STATUS = { destination: 'org.a11y.Bus', path: '/org/a11y/bus' }
const REGISTRY = 'org.a11y.atspi.Registry'
const SEARCH_MS = 250

/** Finds the focused field over the desktop's accessibility bus. Programs that aren't on it have none. */
export class Accessibility {
  readonly #bus: Promise<MessageBus | null>
  #focused: Accessible | null = null

  constructor() {
    this.#bus = this.#connect().catch(error => {
      console.error(`text fields can't be read: ${messageOf(error)}`)
      return null
    })
  }

  async focusedField(pid: number): Promise<Field | null> {
    try {
      const bus = await this.#bus
      if (!bus || !pid) return null
      const known = this.#focused
      const isCurrent =
        known &&
        (await known.pid().catch(() => 0)) === pid &&
        (await known.states().catch(() => null))?.(STATE.focused)
      if (!isCurrent) this.#focused = await this.#search(bus, pid)
      return this.#focused && (await Field.of(this.#focused))
    } catch {
      // the program is busy or has gone
      return null
    }
  }

  async #connect(): Promise<MessageBus> {
    const session = dbus.sessionBus({ timeout: 2000 })
    session.connection.on('error', () => {})
    const busAddress = await session.invoke<string>({
      ...STATUS,
      interface: 'org.a11y.Bus',
      member: 'GetAddress',
    })
    // browsers and Qt programs stay silent without it
    const enable = { signature: 'ssv', body: ['org.a11y.Status', 'IsEnabled', new Variant('b', true)] }
    await session.invoke({
      ...STATUS,
      interface: 'org.freedesktop.DBus.Properties',
      member: 'Set',
      ...enable,
    })
    session.connection.end()

    const bus = dbus.createClient({ busAddress })
    bus.connection.on('error', () => {})
    bus.connection.on('message', ({ member, sender, path, body }: Message) => {
      const gotFocus = member === 'StateChanged' && body?.[0] === 'focused' && body[1] === 1
      if (gotFocus && sender && path) this.#focused = new Accessible(bus, [sender, path])
    })
    await bus.addMatch(
      "type='signal',interface='org.a11y.atspi.Event.Object',member='StateChanged',arg0='focused'",
    )
    const registry = { destination: REGISTRY, path: '/org/a11y/atspi/registry', interface: REGISTRY }
    await bus.invoke(
      { ...registry, member: 'RegisterEvent', signature: 's', body: ['object:state-changed:focused'] },
      { timeout: 2000 },
    )
    return bus
  }

  /** For a field that had the focus before we listened. */
  async #search(bus: MessageBus, pid: number): Promise<Accessible | null> {
    const deadline = Date.now() + SEARCH_MS
    const apps = await new Accessible(bus, [REGISTRY, '/org/a11y/atspi/accessible/root']).children()
    const pids = await Promise.all(apps.map(app => app.pid().catch(() => 0)))
    const app = apps[pids.indexOf(pid)]
    if (!app) return null
    let level = await app.children()
    await Promise.all([app, ...level].map(each => each.wake()))
    let found: Accessible | null = null
    while (level.length > 0 && Date.now() < deadline) {
      const states = await Promise.all(level.map(each => each.states()))
      // a browser's page and the field inside it both say that they have it
      found = level.find((_, index) => states[index]?.(STATE.focused)) ?? found
      const open = level.filter(
        (_, index) => states[index]?.(STATE.showing) && !states[index]?.(STATE.managesDescendants),
      )
      level = (await Promise.all(open.map(each => each.children()))).flat()
    }
    return found
  }
}
