import { setTimeout as sleep } from 'node:timers/promises'
import dbus, { type Message, type MessageBus, Variant } from 'dbus-native'
import { messageOf } from '../../common/values.ts'
import { Accessible, STATE } from './accessible.ts'
import { Field } from './field.ts'

const STATUS = { destination: 'org.a11y.Bus', path: '/org/a11y/bus' }
const REGISTRY = 'org.a11y.atspi.Registry'
const SEARCH_MS = 400
const RETRY_MS = 50
const PAGE_TOOLKITS = ['Chromium', 'Gecko']
const CLOSE_MS = 500
/** A word processor tells only of the paragraphs in view, a spreadsheet of all its cells. */
const MAX_CHILDREN = 1000
const STATUS_PROPERTIES = { ...STATUS, interface: 'org.freedesktop.DBus.Properties' }

function connectToSession(): MessageBus {
  const session = dbus.sessionBus({ timeout: 2000 })
  session.connection.on('error', () => {})
  return session
}

async function setEnabled(session: MessageBus, on: boolean): Promise<void> {
  await session.invoke({
    ...STATUS_PROPERTIES,
    member: 'Set',
    signature: 'ssv',
    body: ['org.a11y.Status', 'IsEnabled', new Variant('b', on)],
  })
}

/** Finds the focused field over the desktop's accessibility bus. Programs that aren't on it have none. */
export class Accessibility {
  #bus: Promise<MessageBus> | undefined
  #focused: Accessible | null = null
  #switchedOn = false

  constructor() {
    this.#open().catch(() => {})
  }

  /** The desktop may start its bus after us, or start it again. */
  #open(): Promise<MessageBus> {
    this.#bus ??= this.#connect().catch(error => {
      this.#bus = undefined
      console.error(`text fields can't be read: ${messageOf(error)}`)
      throw error
    })
    return this.#bus
  }

  async focusedField(pid: number, searchMs = SEARCH_MS): Promise<Field | null> {
    try {
      const deadline = Date.now() + searchMs
      const bus = await Promise.race([this.#open(), sleep(searchMs)])
      if (!bus || !pid) return null
      let field = await this.#current(pid)
      // an open cell has the focus together with its sheet
      if (field?.editable && !field.isSheet) return field
      const app = await this.#findApp(bus, pid)
      let within = field?.isSheet ? null : field && this.#focused
      // a browser that has just been woken knows only its page at first, which has the focus too
      while (app && Date.now() < deadline) {
        const known = this.#focused
        // a busy program may answer the next time
        const found = await this.#search(app, within, deadline).catch(() => null)
        within = null
        // the program may have told meanwhile that the focus moved
        if (found && this.#focused === known) this.#focused = found
        field = await this.#current(pid)
        if (field?.editable) break
        await sleep(RETRY_MS)
      }
      return field
    } catch {
      // the program is busy or has gone
      return null
    }
  }

  async #current(pid: number): Promise<Field | null> {
    const known = this.#focused
    const [owner, has] = await Promise.all([known?.pid(), known?.states()]).catch(() => [])
    return known && owner === pid && has?.(STATE.focused) ? Field.of(known) : null
  }

  /** Switches off again what was off before. */
  async close(): Promise<void> {
    const restore = async () => {
      if (this.#switchedOn) await setEnabled(connectToSession(), false)
      const bus = await this.#bus
      bus?.connection.end()
    }
    await Promise.race([restore().catch(() => {}), sleep(CLOSE_MS)])
  }

  async #connect(): Promise<MessageBus> {
    const session = connectToSession()
    const busAddress = await session.invoke<string>({
      ...STATUS,
      interface: 'org.a11y.Bus',
      member: 'GetAddress',
    })
    // browsers and Qt programs stay silent without it
    const isOn = await session.invoke<boolean>({
      ...STATUS_PROPERTIES,
      member: 'Get',
      signature: 'ss',
      body: ['org.a11y.Status', 'IsEnabled'],
    })
    this.#switchedOn ||= !isOn
    if (!isOn) await setEnabled(session, true)
    session.connection.end()

    const bus = dbus.createClient({ busAddress })
    bus.connection.on('error', () => {})
    bus.connection.on('close', () => {
      this.#bus = undefined
    })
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

  async #findApp(bus: MessageBus, pid: number): Promise<Accessible | null> {
    const apps = await new Accessible(bus, [REGISTRY, '/org/a11y/atspi/accessible/root']).children()
    const pids = await Promise.all(apps.map(app => app.pid().catch(() => 0)))
    return apps[pids.indexOf(pid)] ?? null
  }

  /** For a field that had the focus before we listened, or that is inside what is known to have it. */
  async #search(app: Accessible, within: Accessible | null, deadline: number): Promise<Accessible | null> {
    const windows = await app.children()
    await Promise.all([app, ...windows].map(each => each.wake()))
    // each window of a browser has a focused page
    const has = await Promise.all(windows.map(each => each.states()))
    const active = windows.filter((_, index) => has[index]?.(STATE.active))
    let level = active.length > 0 ? active : windows
    let found: Accessible | null = null
    // the tree of a page is too large to walk from outside
    if (PAGE_TOOLKITS.includes(await app.get<string>('Application.ToolkitName').catch(() => ''))) {
      const focused = await Promise.all(level.map(each => each.focusedDescendants().catch(() => [])))
      // a browser's page and the field inside it both say that they have it
      found = focused.flat().at(-1) ?? null
      if (found) return found
    }
    if (within) level = [within]
    while (level.length > 0 && Date.now() < deadline) {
      const known = await Promise.all(
        level.map(async object => {
          const [has, count] = await Promise.all([object.states(), object.childCount()])
          return { object, has, isOpen: has(STATE.visible) && count <= MAX_CHILDREN }
        }),
      )
      const focused = known.filter(({ has }) => has(STATE.focused))
      found = focused[0]?.object ?? found
      // the field may be inside a part of the window that has the focus too
      const inside = focused.filter(({ isOpen }) => isOpen)
      const open = inside.length > 0 ? inside : known.filter(({ isOpen }) => isOpen)
      level = (await Promise.all(open.map(({ object }) => object.children()))).flat()
    }
    return found
  }
}
