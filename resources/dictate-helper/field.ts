import { BEFORE_CARET_CHARS } from '../../common/dictation/helper-protocol.ts'
import { type Accessible, ROLE, STATE } from './accessible.ts'

const MAX_DEPTH = 100
/** Stands for a child element in a rich text. */
const EMBEDDED = /\uFFFC/g

/** What has the keyboard focus. Nothing is ever read from a password field. Offsets count code points. */
export class Field {
  readonly secure: boolean
  readonly editable: boolean
  readonly #object: Accessible

  static async of(object: Accessible): Promise<Field> {
    const [role, has] = await Promise.all([object.role(), object.states()])
    return new Field(object, role === ROLE.password, has(STATE.editable) || role === ROLE.terminal)
  }

  constructor(object: Accessible, secure: boolean, editable: boolean) {
    this.#object = object
    this.secure = secure
    this.editable = editable
  }

  /** Without knowing the page we can't tell whether its text is private, so a failure gives neither. */
  async surroundings(): Promise<{ before: string; host: string | null }> {
    try {
      const [host, before] = await Promise.all([this.#host(), this.editable ? this.#before() : ''])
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

  /** Null outside a browser. A page without a host, such as a file, counts as local. */
  async #host(): Promise<string | null> {
    let inPage = false
    let object: Accessible | null = this.#object
    for (let depth = 0; object && depth < MAX_DEPTH; depth++) {
      const [role, parent]: [number, Accessible | null] = await Promise.all([object.role(), object.parent()])
      if (role === ROLE.documentWeb || role === ROLE.documentFrame) {
        const attributes = await object.call<Record<string, string>>('Document.GetAttributes')
        const host = URL.parse(attributes.URI ?? attributes.DocURL ?? '')?.host
        if (host) return host
        inPage = true
      }
      object = parent
    }
    return inPage ? 'localhost' : null
  }
}
