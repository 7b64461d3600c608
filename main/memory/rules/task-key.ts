import { normalizeStatement } from '../../../common/memory/keys.ts'
import { withPlainDates } from '../../../common/memory/months.ts'
import { withoutBoxes } from '../../../common/notes/note-text.ts'

const DATES = /due:\S+|#\d+#\d+|\d+月\d+日|[日月火水木金土]曜日|[今明]日|\b(?:\w+day|tomorrow)\b/gi

/** The words of a note's task but for its date. They stay the same, while a model words it differently each time. */
export function taskKey(quote: string | undefined): string {
  const { text } = withPlainDates(withoutBoxes(quote ?? '').normalize('NFKC'))
  // a quote of a long one is cut
  return normalizeStatement(text.replace(DATES, '')).replace(/\s+/g, ' ').slice(0, 100)
}
