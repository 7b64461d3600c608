import { useEffect, useMemo, useRef } from 'react'
import { formatElapsed } from '../../../common/clock.ts'
import { searchKey, searchText } from '../../../common/identity/name-key.ts'
import type { StoredLine } from '../../../common/meeting.ts'
import { usePrefersReducedMotion } from '../../kit/behaviour/reduced-motion.ts'
import { useWindowEvent } from '../../kit/behaviour/window-event.ts'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { shownName } from '../../speakers/shown-name.ts'
import { useTranslate } from '../../texts/language.tsx'
import { lineNumbers } from './line-numbers.ts'
import type { SpeakerLook } from './SpeakerName.tsx'
import { lineElementId, TranscriptLine } from './TranscriptLine.tsx'
import styles from './TranscriptLines.module.css'

const LINES_A_BLOCK = 10
/** A guess for lines that were not drawn yet. */
const LINE_HEIGHT = 36
/** A marked line is drawn first and scrolled to then. */
const JUMP_AFTER_MS = 80

interface TranscriptLinesProps {
  lines: StoredLine[]
  lookOf: (speakerId: number) => SpeakerLook
  search: string
  hasSound: boolean
  /** The number of the marked line. */
  cited: number | null
  translated: boolean
  /** A run will replace the lines. */
  isLocked: boolean
}

export function TranscriptLines({
  lines,
  lookOf,
  search,
  hasSound,
  cited,
  translated,
  isLocked,
}: TranscriptLinesProps) {
  const t = useTranslate()
  const shown = useMemo(() => matchingLines(lines, search), [lines, search])
  const blocks = useMemo(() => inBlocks(shown), [shown])
  const list = useRef<HTMLDivElement>(null)
  useJump(cited)

  /** As text, one line for each. Those that are far from what shows are no part of the page. */
  useWindowEvent('copy', event => {
    const selection = getSelection()
    if (!list.current || !selection?.rangeCount) return
    const range = selection.getRangeAt(0)
    // who marks a whole line also touches the time of the next
    const marked = drawnLines().filter(line => range.intersectsNode(line) && range.comparePoint(line, 1) < 1)
    if (marked.length < 2) return
    const placeOf = (line: Element | undefined) => shown.findIndex(({ number }) => number === numberOf(line))
    const from = range.isPointInRange(list.current, 0) ? 0 : placeOf(marked[0])
    const isToEnd = range.isPointInRange(list.current, list.current.childNodes.length)
    const selected = shown.slice(from, isToEnd ? undefined : placeOf(marked.at(-1)) + 1)
    const gap = (seconds = 0) =>
      seconds > 0 ? [t('liveText.gapHere', { time: formatElapsed(seconds) })] : []
    const text = selected.flatMap(({ line }) => {
      const said = (translated && line.translation) || line.text
      const name = shownName(lookOf(line.speaker_id).label)
      return [
        ...gap(line.gapBefore),
        `[${formatElapsed(line.start)}] ${name}: ${said}`,
        ...gap(line.gapAfter),
      ]
    })
    event.clipboardData?.setData('text/plain', text.join('\n'))
    event.preventDefault()
  })

  if (blocks.length === 0) {
    const missing = hasSound ? 'review.noTranscriptYet' : 'review.noTranscript'
    return <p className={styles.none}>{t(search.trim() ? 'review.noMatches' : missing)}</p>
  }
  return (
    <div ref={list}>
      <VirtualList
        items={blocks}
        itemKey={(_, n) => n}
        height={block => block.length * LINE_HEIGHT}
        overscan={1}
        keepMounted={(block, n) =>
          n === 0 || (cited !== null && block.some(({ number }) => number === cited))
        }
      >
        {block =>
          block.map(({ line, index, number }) => (
            <TranscriptLine
              key={index}
              line={line}
              number={number}
              {...lookOf(line.speaker_id)}
              cited={number !== null && number === cited}
              translation={(translated && line.translation) || null}
              isLocked={isLocked}
            />
          ))
        }
      </VirtualList>
    </div>
  )
}

interface ShownLine {
  line: StoredLine
  index: number
  number: number | null
}

function matchingLines(lines: StoredLine[], search: string): ShownLine[] {
  const numbers = lineNumbers(lines)
  const all = lines.map((line, index) => ({ line, index, number: numbers[index] ?? null }))
  const wanted = searchKey(search)
  return wanted ? all.filter(({ line }) => searchText(line.text).includes(wanted)) : all
}

function inBlocks(lines: ShownLine[]): ShownLine[][] {
  const count = Math.ceil(lines.length / LINES_A_BLOCK)
  return Array.from({ length: count }, (_, n) => lines.slice(n * LINES_A_BLOCK, (n + 1) * LINES_A_BLOCK))
}

/** The number of the first line that shows below this height of the window. */
export function firstLineBelow(height: number): number | null {
  return numberOf(drawnLines().find(line => line.getBoundingClientRect().top >= height))
}

const drawnLines = () => [...document.querySelectorAll(`[id^="${lineElementId('')}"]`)]

function numberOf(line: Element | undefined): number | null {
  return line ? Number(line.id.slice(lineElementId('').length)) : null
}

function useJump(cited: number | null): void {
  const still = usePrefersReducedMotion()
  useEffect(() => {
    if (cited === null) return
    const timer = setTimeout(() => {
      const element = document.getElementById(lineElementId(cited))
      if (!element) return
      // on a long way the lines between would have to be drawn
      const isFar = Math.abs(element.getBoundingClientRect().top) > 2 * innerHeight
      element.scrollIntoView({ block: 'center', behavior: still || isFar ? 'instant' : 'smooth' })
    }, JUMP_AFTER_MS)
    return () => clearTimeout(timer)
  }, [cited, still])
}
