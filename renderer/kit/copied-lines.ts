import type { RefObject } from 'react'
import { formatElapsed } from '../../common/clock.ts'
import { useTranslate } from '../texts/language.tsx'
import { useWindowEvent } from './behaviour/window-event.ts'

interface CopiedLine {
  time: string
  speaker: string
  text: string
  gapBefore?: number
  gapAfter?: number
}

interface Transcript {
  /** Selects the drawn lines, whose last part is what was said. */
  drawn: string
  placeOf: (drawn: HTMLElement) => number
  /** All that there are, made anew for each call. */
  lines: () => CopiedLine[]
}

/** Copies a transcript line by line. Those that are far from what shows are no part of the page. */
export function useCopiedLines(
  list: RefObject<HTMLElement | null>,
  { drawn, placeOf, lines }: Transcript,
): void {
  const t = useTranslate()
  useWindowEvent('copy', event => {
    const selection = getSelection()
    if (!list.current || !selection?.rangeCount) return
    const range = selection.getRangeAt(0)
    const marked = [...list.current.querySelectorAll<HTMLElement>(drawn)].filter(line =>
      markedText(line, range),
    )
    const [first, last] = [marked[0], marked.at(-1)]
    if (!first || !last || first === last) return
    const all = lines()
    const isToEnd = range.isPointInRange(list.current, list.current.childNodes.length)
    const copied = all.slice(
      range.isPointInRange(list.current, 0) ? 0 : placeOf(first),
      isToEnd ? undefined : placeOf(last) + 1,
    )
    // the outer two may be marked in part, but for one that is being corrected
    const isCut = (line: Element, end: Node) => line.contains(end) && !line.querySelector('textarea')
    if (isCut(first, range.startContainer)) copied[0]!.text = markedText(first, range)
    if (isCut(last, range.endContainer)) copied.at(-1)!.text = markedText(last, range)
    const gap = (seconds = 0) =>
      seconds > 0 ? [t('liveText.gapHere', { time: formatElapsed(seconds) })] : []
    const text = copied.flatMap(line => [
      ...gap(line.gapBefore),
      `[${line.time}] ${line.speaker}: ${line.text}`,
      ...gap(line.gapAfter),
    ])
    const page = document.createElement('div')
    for (const line of text) page.appendChild(document.createElement('div')).textContent = line
    event.clipboardData?.setData('text/html', page.innerHTML)
    event.clipboardData?.setData('text/plain', text.join('\n'))
    event.preventDefault()
  })
}

function markedText(line: Element, range: Range): string {
  const said = new Range()
  said.selectNodeContents(line.lastElementChild!)
  if (range.comparePoint(said.startContainer, said.startOffset) < 0)
    said.setStart(range.startContainer, range.startOffset)
  if (range.comparePoint(said.endContainer, said.endOffset) > 0)
    said.setEnd(range.endContainer, range.endOffset)
  return said.toString().trim()
}
