import type { MessageBus } from 'dbus-native'

export const STATE = { active: 1, editable: 7, focused: 12, visible: 30 }
export const ROLE = {
  image: 27,
  password: 40,
  table: 55,
  terminal: 60,
  text: 61,
  paragraph: 73,
  entry: 79,
  documentFrame: 82,
  heading: 83,
  documentWeb: 95,
}

const CALL_TIMEOUT_MS = 400
/** As a way to match, and as the order of the tree. */
const ALL = 1
const MAX_FOUND = 10
const PREFIX = 'org.a11y.atspi.'

type Reference = [busName: string, path: string]

/** One object of another program's accessibility tree. */
export class Accessible {
  readonly #bus: MessageBus
  readonly #destination: string
  readonly #path: string

  constructor(bus: MessageBus, [destination, path]: Reference) {
    this.#bus = bus
    this.#destination = destination
    this.#path = path
  }

  /** `method` is "Interface.Member". */
  call<T>(method: string, signature = '', ...body: unknown[]): Promise<T> {
    const [name, member] = method.split('.')
    return this.#invoke({ interface: PREFIX + name, member, ...(signature && { signature, body }) })
  }

  get<T>(property: string): Promise<T> {
    const [name, member] = property.split('.')
    return this.#invoke({
      interface: 'org.freedesktop.DBus.Properties',
      member: 'Get',
      signature: 'ss',
      body: [PREFIX + name, member],
    })
  }

  async pid(): Promise<number> {
    return this.#bus.invokeDbus({
      member: 'GetConnectionUnixProcessID',
      signature: 's',
      body: [this.#destination],
    })
  }

  role(): Promise<number> {
    return this.call('Accessible.GetRole')
  }

  async states(): Promise<(state: number) => boolean> {
    const [bits = 0] = await this.call<number[]>('Accessible.GetState')
    return state => ((bits >>> state) & 1) === 1
  }

  childCount(): Promise<number> {
    return this.get('Accessible.ChildCount')
  }

  async children(): Promise<Accessible[]> {
    const children = await this.call<Reference[]>('Accessible.GetChildren')
    return children.flatMap(child => this.#follow(child) ?? [])
  }

  async firstChild(): Promise<Accessible | null> {
    return this.#follow(await this.call('Accessible.GetChildAtIndex', 'i', 0))
  }

  /** From the outside in. The program walks its whole tree for this, which is not for tables of a million cells. */
  async focusedDescendants(): Promise<Accessible[]> {
    const isFocused = [[1 << STATE.focused, 0], ALL, {}, ALL, [], ALL, [], ALL, false]
    const signature = '(aiia{ss}iaiiasib)uib'
    const found = await this.call<Reference[]>(
      'Collection.GetMatches',
      signature,
      isFocused,
      ALL,
      MAX_FOUND,
      true,
    )
    return found.flatMap(each => this.#follow(each) ?? [])
  }

  async parent(): Promise<Accessible | null> {
    return this.#path.endsWith('/root') ? null : this.#follow(await this.get('Accessible.Parent'))
  }

  attributes(): Promise<Record<string, string>> {
    return this.call('Accessible.GetAttributes')
  }

  /** What stands at that place in a rich text, where the text itself has only a placeholder. */
  async embedded(offset: number): Promise<Accessible | null> {
    const index = await this.call<number>('Hypertext.GetLinkIndex', 'i', offset)
    const link = index < 0 ? null : this.#follow(await this.call('Hypertext.GetLink', 'i', index))
    return link ? link.#follow(await link.call('Hyperlink.GetObject', 'i', 0)) : null
  }

  /** Chromium builds its tree only for a program that asks what a screen reader asks. */
  async wake(): Promise<void> {
    await Promise.all([this.attributes(), this.call('Accessible.GetRelationSet')])
  }

  #follow(reference: Reference): Accessible | null {
    return reference[1].endsWith('/null') ? null : new Accessible(this.#bus, reference)
  }

  async #invoke<T>(message: object): Promise<T> {
    return this.#bus.invoke<T>(
      { destination: this.#destination, path: this.#path, ...message },
      { timeout: CALL_TIMEOUT_MS },
    )
  }
}
