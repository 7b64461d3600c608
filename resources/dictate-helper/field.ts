import { isPrivateHost } from '../../common/dictation/context/app-category.ts'
import { BEFORE_CARET_CHARS, normalizeHelperHost } from '../../common/dictation/helper-protocol.ts'
import { type Accessible, ROLE, STATE } from './accessible.ts'

const MAX_DEPTH = 100
/** Stands for a child element in a rich text. */
const EMBEDDED = /\uFFFC/g

/** What has the keyboard focus. Nothing is ever read from a password field. Offsets count code points. */
export class Field {
  readonly secure: boolean
  readonly editable: boolean
  /** A terminal is known by its role too, since editors have one built in; only its selection is read. */
  readonly isReadable: boolean
  readonly #object: Accessible

  static async of(object: Accessible): Promise<Field> {
    const [role, has] = await Promise.all([object.role(), object.states()])
    return new Field(object, role, has(STATE.editable))
  }

  constructor(object: Accessible, role: number, editable: boolean) {
    this.#object = object
    this.secure = role === ROLE.password
    this.editable = editable || role === ROLE.terminal
    this.isReadable = editable && !this.secure && role !== ROLE.terminal
  }

  /** Without knowing the page we can't tell whether its text is private, so a failure gives neither. */
  async surroundings(): Promise<{ before: string; host: string | null }> {
    try {
      const [host, before] = await Promise.all([this.#host(), this.isReadable ? this.#before() : ''])
      return { host, before }
    } catch {
      return { host: null, before: '' }
    }
  }

  async selection(): Promise<string | null> {
    const range = await this.#selectedRange()
    return (range && (await this.text(...range).catch(() => ''))) || null
  }

  caret(): Promise<number> {
    return this.#object.get('Text.CaretOffset')
  }

  length(): Promise<number> {
    return this.#object.get('Text.CharacterCount')
  }

  async text(from: number, to: number): Promise<string> {
    if (this.secure || to <= from) return ''
    return (await this.#object.call<string>('Text.GetText', 'ii', Math.max(0, from), to)).replace(
      EMBEDDED,
      '',
    )
  }

  async #before(): Promise<string> {
    // the text will replace a selection
    const end = (await this.#selectedRange())?.[0] ?? (await this.caret())
    return this.text(end - BEFORE_CARET_CHARS, end)
  }

  async #selectedRange(): Promise<[number, number] | null> {
    const [from, to] = await this.#object
      .call<[number, number]>('Text.GetSelection', 'i', 0)
      .catch(() => [0, 0] as const)
    return from < to ? [from, to] : null
  }

  /**
   * The tab's host, unless a frame on the way to it is private; null outside a browser. A page without a host,
   * such as a file, counts as local.
   */
  async #host(): Promise<string | null> {
    let outermost: string | null = null
    let object: Accessible | null = this.#object
    for (let depth = 0; object && depth < MAX_DEPTH; depth++) {
      const [role, parent]: [number, Accessible | null] = await Promise.all([object.role(), object.parent()])
      if (role === ROLE.documentWeb || role === ROLE.documentFrame) {
        const attributes = await object.call<Record<string, string>>('Document.GetAttributes')
        const host = URL.parse(attributes.URI ?? attributes.DocURL ?? '')?.host
        if (host && (!normalizeHelperHost(host) || isPrivateHost(host))) return host
        outermost = host || 'localhost'
      }
      object = parent
    }
    return outermost
  }
}
