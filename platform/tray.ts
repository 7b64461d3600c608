/*
 * Offers two objects on the session bus, one for the icon and one for its menu, and tells the
 * panel's watcher about them. The panel asks for the layout and sends clicks back, which run the
 * `click` of the item at that position. Layout and clicks both read the one list that `setMenu`
 * replaces, and a growing revision tells the panel that its copy is old.
 */
import { readFileSync } from 'node:fs'
import { inflateSync } from 'node:zlib'
import dbus, { type MessageBus, Variant } from 'dbus-native'

type TrayItem = 'separator' | { label: string; checked?: boolean; click: () => void }

const ITEM_PATH = '/StatusNotifierItem'
const MENU_PATH = '/MenuBar'
const MENU = 'com.canonical.dbusmenu'
const WATCHER = 'org.kde.StatusNotifierWatcher'

/** An icon with a menu in the panel of a Linux desktop. Fails without a session bus. */
export class Tray {
  readonly #bus: MessageBus
  #items: TrayItem[] = []
  #revision = 0

  constructor(title: string, iconFile: string) {
    const bus = dbus.sessionBus()
    this.#bus = bus
    bus.connection.on('error', error => console.warn('[Tray]', error.message))
    this.#exportItem(title, iconFile)
    this.#exportMenu()
    // at login the panel may come up after us, and it may restart
    bus.addMatch(`type='signal',member='NameOwnerChanged',arg0='${WATCHER}'`).catch(() => {})
    // This signal comes when the watcher leaves, too; a registration that fails then is only
    // logged.
    bus.connection.on('message', ({ member }) => member === 'NameOwnerChanged' && this.#register())
    this.#register()
  }

  setMenu(items: TrayItem[]): void {
    this.#items = items
    // The list is stored before the signal, so a panel that asks at once gets the new items. The 0
    // stands for the whole menu.
    this.#bus.sendSignal(MENU_PATH, MENU, 'LayoutUpdated', 'ui', [++this.#revision, 0])
  }

  destroy(): void {
    this.#bus.connection.end()
  }

  #register(): void {
    const call = {
      destination: WATCHER,
      path: '/StatusNotifierWatcher',
      interface: WATCHER,
      member: 'RegisterStatusNotifierItem',
    }
    // Our name on the bus is read once `getId` has resolved, not when the call is put together.
    this.#bus
      .getId()
      .then(() => this.#bus.invoke({ ...call, signature: 's', body: [this.#bus.name] }))
      .catch(() => console.log('[Tray] no panel shows icons yet'))
  }

  #exportItem(title: string, iconFile: string): void {
    const values = {
      Category: ['s', 'ApplicationStatus'],
      Id: ['s', title.toLowerCase()],
      Title: ['s', title],
      Status: ['s', 'Active'],
      IconName: ['s', ''],
      IconPixmap: ['a(iiay)', [readIcon(iconFile)]],
      ToolTip: ['(sa(iiay)ss)', ['', [], title, '']],
      ItemIsMenu: ['b', true],
      Menu: ['o', MENU_PATH],
    } as const
    const properties = Object.fromEntries(
      Object.entries(values).map(([name, [type, value]]) => [name, { type, access: 'read' as const, value }]),
    )
    void this.#bus.export(ITEM_PATH, dbus.defineInterface({ name: 'org.kde.StatusNotifierItem', properties }))
  }

  #exportMenu(): void {
    // 0 is the menu itself
    const entries = () => this.#items.map((item, index) => [index + 1, propertiesOf(item)] as const)
    // Id 1 is the first item. Id 0 and ids past the end find nothing, and a separator is a string,
    // so none of these gets to `click`.
    const onEvent = (id: number, event: string) => {
      const item = this.#items[id - 1]
      if (event === 'clicked' && typeof item === 'object') item.click()
    }
    const menu = dbus.defineInterface({
      name: MENU,
      properties: {
        Version: { type: 'u', access: 'read', value: 3 },
        Status: { type: 's', access: 'read', value: 'normal' },
      },
      signals: { LayoutUpdated: { args: { revision: 'u', parent: 'i' } } },
      methods: {
        GetLayout: {
          in: { parent: 'i', depth: 'i', names: 'as' },
          out: { revision: 'u', layout: '(ia{sv}av)' },
          // Parent 0 finds no entry at index -1, takes the fallback properties and lists the items
          // as children; parent 2 gives the second item without children, as there are no
          // submenus.
          handler: ({ parent }) => {
            const children =
              parent === 0 ? entries().map(entry => new Variant('(ia{sv}av)', [...entry, []])) : []
            const own = entries()[parent - 1]?.[1] ?? { 'children-display': 'submenu' }
            return { revision: this.#revision, layout: [parent, own, children] }
          },
        },
        GetGroupProperties: {
          in: { ids: 'ai', names: 'as' },
          out: { properties: 'a(ia{sv})' },
          // An empty list of ids asks for all items.
          handler: ({ ids }) => entries().filter(([id]) => ids.length === 0 || ids.includes(id)),
        },
        Event: {
          in: { id: 'i', event: 's', data: 'v', time: 'u' },
          handler: ({ id, event }) => onEvent(id, event),
        },
        EventGroup: {
          in: { events: 'a(isvu)' },
          out: { unknownIds: 'ai' },
          handler: ({ events }) => {
            for (const [id, event] of events) onEvent(id, event)
            return []
          },
        },
        AboutToShow: { in: { id: 'i' }, out: { needsUpdate: 'b' }, handler: () => false },
      },
    })
    void this.#bus.export(MENU_PATH, menu)
  }
}

function propertiesOf(item: TrayItem): Record<string, unknown> {
  if (item === 'separator') return { type: 'separator' }
  // Only a missing `checked` makes a plain item; `false` still gives a checkmark, in state 0.
  if (item.checked === undefined) return { label: item.label }
  return {
    label: item.label,
    'toggle-type': 'checkmark',
    'toggle-state': new Variant('i', Number(item.checked)),
  }
}

/** Width, height and ARGB pixels of a PNG that was saved as 8-bit RGBA without line filters. */
function readIcon(file: string): [number, number, Buffer] {
  const png = readFileSync(file)
  // The signature takes 8 bytes, the first chunk's length and type 4 each, so the width begins at
  // 16.
  const [width, height] = [png.readUInt32BE(16), png.readUInt32BE(20)]
  const start = png.indexOf('IDAT') + 4
  // The chunk's length stands just before its type, 8 bytes ahead of the data. The pixels must all
  // be in this first IDAT chunk.
  const lines = inflateSync(png.subarray(start, start + png.readUInt32BE(start - 8)))
  const pixels = Buffer.alloc(width * height * 4)
  for (let pixel = 0; pixel < width * height; pixel++) {
    // One filter byte goes ahead of each row: with width 22, pixel 22 is read at 88 + 1 + 1 = 90.
    const rgba = lines.readUInt32BE(pixel * 4 + Math.floor(pixel / width) + 1)
    // RGBA 0x11223344 becomes ARGB 0x44112233. Bitwise operators yield signed numbers, so the
    // result is written as signed.
    pixels.writeInt32BE((rgba >>> 8) | (rgba << 24), pixel * 4)
  }
  return [width, height, pixels]
}
