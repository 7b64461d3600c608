import MarkdownIt, { type Options } from 'markdown-it'
import { CJK } from '../../common/scripts.ts'

/** The box of an item in a checklist. */
export const TASK = /^\[([ xX])\](?:\s+|$)/

const WIDE_PUNCTUATION = /[、-〿・！-･]/
const ENDS_A_PHRASE = /[.,:;!?%)\]…”’»]/

/** What Markdown means in this application: in notes, and in what models write. Images and HTML are text. */
export function markdownReader(options: Options = {}): MarkdownIt {
  const reader = new MarkdownIt(options).disable(['image', 'reference'])
  reader.inline.State = class extends reader.inline.State {
    // Markdown wants a space beside emphasis that starts or ends with punctuation. Japanese has no spaces, and people
    // write "**Owner:**Ann".
    override scanDelims(start: number, canSplitWord: boolean) {
      const run = super.scanDelims(start, canSplitWord)
      const before = this.src[start - 1] ?? ' '
      const after = this.src[start + run.length] ?? ' '
      // "5*3*2" is a sum
      if (/^\d\d$/.test(before + after)) return { ...run, can_open: false, can_close: false }
      if (!canSplitWord || !/\S/.test(before) || !/\S/.test(after)) return run
      const isWide = WIDE_PUNCTUATION.test(before + after) || (run.length === 2 && CJK.test(before + after))
      return {
        ...run,
        can_open: run.can_open || isWide,
        can_close: run.can_close || isWide || (run.length === 2 && ENDS_A_PHRASE.test(before)),
      }
    }
  }
  reader.inline.ruler.before('html_inline', 'lineBreakTag', (state, silent) => {
    const [tag] = /^<br ?\/?>/.exec(state.src.slice(state.pos, state.pos + 6)) ?? []
    if (!tag) return false
    if (!silent) state.push('hardbreak', 'br', 0)
    state.pos += tag.length
    return true
  })
  return reader
}
