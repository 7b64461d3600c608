import { isPrivateHost } from '../../common/dictation/context/app-category.ts'
import {
  AFTER_CARET_CHARS,
  BEFORE_CARET_CHARS,
  type FocusedContext,
  normalizeHelperHost,
} from '../../common/dictation/helper-protocol.ts'
import { type Accessible, ROLE, STATE } from './accessible.ts'
import {
  EMBEDDED,
  EMOJI,
  hasSelection,
  selectedRange,
  selectedRangeOfChromium,
  selectedText,
  textAfterCaret,
  textBeforeCaret,
} from './rich-text.ts'

const MAX_DEPTH = 100
const SELECTION_MS = 900
const PARAGRAPHS: readonly number[] = [ROLE.paragraph, ROLE.heading]
/** Editors made of web pages have their terminal read the keys from a hidden text field of this class. */
const TERMINAL_CLASS = /\bxterm\b/
const LIST_MARKERS = /^\s*(?:[•◦▪‣–-]|(?:\d+|[a-z])[.)])\s/gim

/** `isWhole` is false for a selection that can't be read, or not all of it: it must not be replaced. */
interface SelectedText {
  text: string | null
  isWhole: boolean
}

/** What has the keyboard focus. Nothing is ever read from a password field. Offsets count code points. */
export class Field {
  readonly secure: boolean
  readonly editable: boolean
  /** A text that is only shown. Its program may fetch what is pasted there, and drop it. */
  readonly isReadOnly: boolean
  /** A spreadsheet, which replaces the content of a cell that isn't open. */
  readonly isSheet: boolean
  /** A terminal is known by its role too, since editors have one built in; only its selection is read. */
  readonly isReadable: boolean
  readonly isTerminal: boolean
  /** In a word processor each paragraph is an object of its own. */
  readonly isParagraph: boolean
  readonly #object: Accessible

  static async of(object: Accessible): Promise<Field> {
    const [role, has, attributes] = await Promise.all([object.role(), object.states(), object.attributes()])
    return new Field(object, role, has(STATE.editable), attributes)
  }

  constructor(object: Accessible, role: number, editable: boolean, attributes: Record<string, string>) {
    // a browser's paragraphs and tables are ordinary elements
    const isOfPage = Boolean(attributes.display)
    this.#object = object
    this.isParagraph = PARAGRAPHS.includes(role) && !isOfPage
    this.secure = role === ROLE.password
    this.isTerminal = role === ROLE.terminal || TERMINAL_CLASS.test(attributes.class ?? '')
    this.editable = editable || this.isTerminal
    this.isReadOnly = (role === ROLE.text || role === ROLE.entry) && !this.editable
    this.isSheet = role === ROLE.table && editable && !isOfPage
    this.isReadable = editable && !this.secure && !this.isTerminal && !this.isSheet
  }

  /** Without knowing the page we can't tell whether its text is private, so a failure gives neither. */
  async surroundings(): Promise<Pick<FocusedContext, 'before' | 'host' | 'replaced' | 'after'>> {
    try {
      const [host, before, rest] = await Promise.all([
        this.#host(),
        this.isReadable ? textBeforeCaret(this.#object, BEFORE_CARET_CHARS) : '',
        this.isReadable ? textAfterCaret(this.#object, AFTER_CARET_CHARS).catch(() => null) : null,
      ])
      // Firefox pads an emoji with a blank that nobody sees
      return { host, before: before.replaceAll('\uFEFF', ''), ...rest }
    } catch {
      return { host: null, before: '' }
    }
  }

  /**
   * `lastSelected` is what the program offers as its selection. It is better text than that of the elements, but may
   * be an old one.
   */
  async selection(lastSelected: () => Promise<string | null>): Promise<SelectedText> {
    const unreadable = { text: null, isWhole: false }
    if (this.secure) return unreadable
    try {
      const range = await selectedRange(this.#object)
      if (range && !this.isParagraph) {
        const untilEnd = await this.#object.call<string>('Text.GetText', 'ii', 0, range[1])
        const plain = untilEnd.slice(range[0])
        // after an emoji the offsets may be wrong
        if (plain && !plain.includes(EMBEDDED) && !EMOJI.test(untilEnd)) return { text: plain, isWhole: true }
      }

      const signal = AbortSignal.timeout(SELECTION_MS)
      const own = await this.#selectedElements(signal)
      if (!own.trim() && !(await hasSelection(this.#object))) return { text: null, isWhole: true }
      const offered = await lastSelected()
      if (offered === null) return unreadable
      const isSame = (text: string) => {
        const [part, whole] = [text, offered].map(each =>
          each.replace(LIST_MARKERS, '').replace(/\s/g, ''),
        ) as [string, string]
        // a word processor tells only of the paragraphs that are in view
        return this.isParagraph && part ? whole.includes(part) : whole === part
      }
      const isWhole = isSame(own) || isSame(await this.#selectedElements(signal, selectedRangeOfChromium))
      return isWhole ? { text: offered, isWhole } : unreadable
    } catch {
      return unreadable
    }
  }

  caret(): Promise<number> {
    return this.#object.get('Text.CaretOffset')
  }

  length(): Promise<number> {
    return this.#object.get('Text.CharacterCount')
  }

  async text(from: number, to: number): Promise<string> {
    if (this.secure || to <= from) return ''
    const text = await this.#object.call<string>('Text.GetText', 'ii', Math.max(0, from), to)
    return text.replaceAll(EMBEDDED, '')
  }

  async #selectedElements(signal: AbortSignal, range = selectedRange): Promise<string> {
    if (!this.isParagraph) return selectedText(this.#object, signal, range)
    const siblings = (await (await this.#object.parent())?.children()) ?? []
    const roles = await Promise.all(siblings.map(each => each.role()))
    const paragraphs = siblings.filter((_, index) => PARAGRAPHS.includes(roles[index]!))
    return (await Promise.all(paragraphs.map(each => selectedText(each, signal, range)))).join('\n')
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
