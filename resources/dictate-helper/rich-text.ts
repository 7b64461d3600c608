import { type Accessible, ROLE } from './accessible.ts'

/** Stands for an element inside a text: a paragraph, a link, a picture. */
export const EMBEDDED = '\uFFFC'
const MAX_DEPTH = 20

type Range = [from: number, to: number]

interface Part {
  text: string
  /** It has lines of its own. */
  isBlock: boolean
}

export const hasSelection = async (object: Accessible): Promise<boolean> =>
  (await object.call<number>('Text.GetNSelections')) > 0

/** Null without a selection. Each element of a rich text tells its own part of it. */
export async function selectedRange(object: Accessible): Promise<Range | null> {
  if (!(await hasSelection(object))) return null
  const [from, to] = await object.call<Range>('Text.GetSelection', 'i', 0)
  return from < to ? [from, to] : null
}

/**
 * A guess to compare with what was selected: Chromium converts both ends from UTF-16 twice, so that they are too low
 * after an emoji, and 0 where that splits one.
 */
export async function selectedRangeOfChromium(object: Accessible): Promise<Range | null> {
  if (!(await hasSelection(object))) return null
  const length = await object.get<number>('Text.CharacterCount')
  const [from, to] = await object.call<Range>('Text.GetSelection', 'i', 0)
  const unconverted = async (end: number) =>
    end > 0 ? (await object.call<string>('Text.GetText', 'ii', 0, end)).length : end
  return [await unconverted(from), Math.min((await unconverted(to)) || length, length)]
}

/** With the text of the elements. Throws when a part of the selection is no text, or can't be read. */
export async function selectedText(
  object: Accessible,
  signal: AbortSignal,
  rangeOf: typeof selectedRange,
): Promise<string> {
  signal.throwIfAborted()
  const range = await rangeOf(object)
  if (!range) return ''
  return readRange(object, range, async element => {
    const isPicture = (await element.role()) === ROLE.image
    const isEmpty = (await element.get<number>('Text.CharacterCount')) === 0
    if (isPicture || (isEmpty && !(await isBlock(element))))
      throw new Error('The selection holds more than text.')
    return selectedText(element, signal, rangeOf)
  })
}

/** The last `limit` characters before the caret, or before a selection, which the new text will replace. */
export async function textBeforeCaret(object: Accessible, limit: number, depth = 0): Promise<string> {
  const end = (await selectedRange(object))?.[0] ?? (await object.get<number>('Text.CaretOffset'))
  if (end < 0 || depth > MAX_DEPTH) return ''
  const start = Math.max(0, end - limit)
  // Firefox has no answer to a range that is too long
  const until = Math.min(end + 1, await object.get<number>('Text.CharacterCount'))
  const characters = [...(await object.call<string>('Text.GetText', 'ii', start, until))]
  const parts: Part[] = []
  // the caret may be inside the element that follows
  const here = characters[end - start] === EMBEDDED && (await object.embedded(end))
  if (here) parts.push({ text: await textBeforeCaret(here, limit, depth + 1), isBlock: await isBlock(here) })
  for (let index = end - 1, left = limit; index >= start && left > 0; index--) {
    const character = characters[index - start] ?? ''
    const element = character === EMBEDDED && (await object.embedded(index))
    const text = element ? await lastText(element, left, depth + 1) : character.replace(EMBEDDED, '')
    parts.unshift({ text, isBlock: element ? await isBlock(element) : false })
    left -= text.length
  }
  return join(parts).slice(-limit)
}

async function lastText(object: Accessible, limit: number, depth: number): Promise<string> {
  // a picture has none
  const length = await object.get<number>('Text.CharacterCount').catch(() => 0)
  if (length === 0 || depth > MAX_DEPTH) return ''
  return readRange(object, [Math.max(0, length - limit), length], each => lastText(each, limit, depth + 1))
}

async function readRange(
  object: Accessible,
  [from, to]: Range,
  read: (element: Accessible) => Promise<string>,
): Promise<string> {
  const parts: Part[] = []
  for (const [index, character] of [
    ...(await object.call<string>('Text.GetText', 'ii', from, to)),
  ].entries()) {
    const element = character === EMBEDDED ? await object.embedded(from + index) : undefined
    if (element === null) throw new Error('An element of the text is unknown.')
    if (element) parts.push({ text: await read(element), isBlock: await isBlock(element) })
    else parts.push({ text: character, isBlock: false })
  }
  return join(parts)
}

function join(parts: Part[]): string {
  let text = ''
  for (const [index, part] of parts.entries()) {
    const startsLine = part.isBlock || parts[index - 1]?.isBlock
    text += (startsLine && text && !text.endsWith('\n') ? '\n' : '') + part.text
  }
  return text
}

async function isBlock(element: Accessible): Promise<boolean> {
  const { display } = await element.attributes()
  return !display?.startsWith('inline')
}
