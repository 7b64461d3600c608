import { type Accessible, ROLE, STATE } from './accessible.ts'

/** Stands for an element inside a text: a paragraph, a link, a picture. */
export const EMBEDDED = '\uFFFC'
/** And all else that is two characters in UTF-16. */
export const EMOJI = /[\u{10000}-\u{10ffff}]/u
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
  if (here && (await hasCaret(here)))
    parts.push({ text: await textBeforeCaret(here, limit, depth + 1), isBlock: await isBlock(here) })
  else if (await isHint(object)) return ''
  for (let index = end - 1, left = limit; index >= start && left > 0; index--) {
    const character = characters[index - start] ?? ''
    const element = character === EMBEDDED && (await object.embedded(index))
    const text = element ? await lastText(element, left, depth + 1) : character.replace(EMBEDDED, '')
    parts.unshift({ text, isBlock: element ? await isBlock(element) : false })
    left -= text.length
  }
  return join(parts).slice(-limit)
}

/** Between two lines, the caret may as well be at the end of the first. */
async function hasCaret(object: Accessible): Promise<boolean> {
  const caret = await object.get<number>('Text.CaretOffset').catch(() => -1)
  return caret >= 0 || hasSelection(object).catch(() => false)
}

/** The end of what the new text will replace, and what follows on its line. Null where that can't be told. */
export async function textAfterCaret(
  object: Accessible,
  limit: number,
  depth = 0,
): Promise<{ replaced: string; after: string } | null> {
  const range = await selectedRange(object)
  const end = range?.[1] ?? (await object.get<number>('Text.CaretOffset'))
  if (end < 0 || depth > MAX_DEPTH) return null
  // the offsets of a selection may be wrong then
  if (range && EMOJI.test(await object.call<string>('Text.GetText', 'ii', 0, end))) return null
  const start = range ? Math.max(range[0], end - limit) : end
  const until = Math.min(end + limit, await object.get<number>('Text.CharacterCount'))
  const characters = [...(await object.call<string>('Text.GetText', 'ii', start, until))]
  const elementAt = (offset: number) =>
    characters[offset - start] === EMBEDDED ? object.embedded(offset) : null

  // a selection ends inside the element before its end
  const around = await elementAt(range ? end - 1 : end)
  const isInside = around !== null && (await hasCaret(around))
  if (!isInside && (await isHint(object))) return null
  const here = isInside
    ? await textAfterCaret(around, limit, depth + 1)
    : { replaced: characters.slice(0, end - start).join(''), after: '' }
  if (!here || (isInside && (await isBlock(around)))) return here
  let { after } = here
  for (let offset = isInside && !range ? end + 1 : end; offset < until && after.length < limit; offset++) {
    const element = await elementAt(offset)
    const character = characters[offset - start] ?? ''
    if (character === '\n' || (element && (await isBlock(element)))) break
    after += element ? await firstText(element, limit) : character
  }
  // editors of web pages put characters there that nobody sees
  return { ...here, after: after.replace(/\p{Cf}/gu, '') }
}

/** What a page shows in an empty field, which goes when something is written. */
async function isHint(object: Accessible): Promise<boolean> {
  const length = await object.get<number>('Text.CharacterCount')
  if (length === 0) return false
  const [first, run] = await Promise.all([
    object.firstChild().catch(() => null),
    object.call<[Record<string, string>, number, number]>('Text.GetAttributes', 'i', 0).catch(() => null),
  ])
  let end = run?.[0]['auto-generated'] ? run[2] : 0
  if (first && !(await first.states())(STATE.editable)) {
    const text = await object.call<string>('Text.GetText', 'ii', 0, length)
    // an element, such as a mention, is one character there
    if (text.includes(EMBEDDED)) end = text.startsWith(EMBEDDED) ? 1 : 0
    else end = await first.get<number>('Text.CharacterCount').catch(() => 0)
  }
  return end > 0 && (end >= length || (await object.call('Text.GetText', 'ii', end, length)) === '\n')
}

async function firstText(object: Accessible, limit: number): Promise<string> {
  // a picture has none
  const length = await object.get<number>('Text.CharacterCount').catch(() => 0)
  const text = length > 0 ? await object.call<string>('Text.GetText', 'ii', 0, Math.min(limit, length)) : ''
  return text.replaceAll(EMBEDDED, '')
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
