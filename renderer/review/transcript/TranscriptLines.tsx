/*
 * Lists the lines of a transcript that match the search, in blocks that a virtual list mounts as
 * needed. Lines are numbered first, then filtered, then cut into blocks, so a search never changes
 * a number. The number ends up in the element id, and jumping, copying and finding the topmost
 * line all go back from that id to the line. Since the list may leave lines unmounted, whatever
 * looks for elements sees only a part of them.
 */
import { useEffect, useMemo, useRef } from 'react'
import { formatElapsed } from '../../../common/clock.ts'
import { searchKey, searchText } from '../../../common/identity/name-key.ts'
import type { StoredLine } from '../../../common/meeting.ts'
import { usePrefersReducedMotion } from '../../kit/behaviour/reduced-motion.ts'
import { useCopiedLines } from '../../kit/copied-lines.ts'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { shownName } from '../../speakers/shown-name.ts'
import { useTranslate } from '../../texts/language.tsx'
import { lineNumbers } from './line-numbers.ts'
import type { SpeakerLook } from './SpeakerName.tsx'
import { lineElementId, TranscriptLine } from './TranscriptLine.tsx'
import styles from './TranscriptLines.module.css'

/**
 * Lines are mounted and dropped by the block, so this sets how many come and go together.
 */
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

  useCopiedLines(list, {
    drawn: DRAWN_LINES,
    // Compares numbers rather than positions, since a search leaves gaps between them. The result
    // is -1 if the line is no longer among those shown.
    placeOf: line => shown.findIndex(({ number }) => number === numberOf(line)),
    // Hands over all matching lines, including those that are not mounted. A line without a
    // translation is given in the original, just as it is drawn.
    lines: () =>
      shown.map(({ line }) => ({
        ...line,
        time: formatElapsed(line.start),
        speaker: shownName(lookOf(line.speaker_id).label),
        text: (translated && line.translation) || line.text,
      })),
  })

  // A search of nothing but spaces counts as none here, so it leads to the message about a missing
  // transcript.
  if (blocks.length === 0) {
    const missing = hasSound ? 'review.noTranscriptYet' : 'review.noTranscript'
    return <p className={styles.none}>{t(search.trim() ? 'review.noMatches' : missing)}</p>
  }
  // The first block and the one with the cited line stay mounted wherever the list is scrolled.
  // Without the latter, useJump would find no element for a line far away.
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
  /**
   * The place in the whole transcript, used as the key. It stays the same while a search hides
   * other lines, and exists for lines without a number, too.
   */
  index: number
  number: number | null
}

function matchingLines(lines: StoredLine[], search: string): ShownLine[] {
  // Has to come before the filter. Lines reading "Hello", "" and "Bye" get 1, null and 2, and a
  // search that finds only "Bye" still shows it as 2.
  const numbers = lineNumbers(lines)
  const all = lines.map((line, index) => ({ line, index, number: numbers[index] ?? null }))
  const wanted = searchKey(search)
  return wanted ? all.filter(({ line }) => searchText(line.text).includes(wanted)) : all
}

function inBlocks(lines: ShownLine[]): ShownLine[][] {
  // 25 lines make 3 blocks of 10, 10 and 5. No lines make no block, which the component takes as
  // its sign to show a message.
  const count = Math.ceil(lines.length / LINES_A_BLOCK)
  return Array.from({ length: count }, (_, n) => lines.slice(n * LINES_A_BLOCK, (n + 1) * LINES_A_BLOCK))
}

/** The number of the first line that shows below this height of the window. */
export function firstLineBelow(height: number): number | null {
  // The elements come in document order, so the first hit is the topmost. A line whose upper edge
  // is already above the height is skipped, even if part of it can still be seen.
  const lines = [...document.querySelectorAll(DRAWN_LINES)]
  return numberOf(lines.find(line => line.getBoundingClientRect().top >= height))
}

const DRAWN_LINES = `[id^="${lineElementId('')}"]`

/**
 * The id "rev-utt-12" gives 12.
 */
function numberOf(line: Element | undefined): number | null {
  return line ? Number(line.id.slice(lineElementId('').length)) : null
}

/**
 * Waits for the block of the cited line to be mounted. The cleanup cancels a jump still pending,
 * so of two citations in quick succession only the later one scrolls.
 */
function useJump(cited: number | null): void {
  const still = usePrefersReducedMotion()
  useEffect(() => {
    if (cited === null) return
    const timer = setTimeout(() => {
      const element = document.getElementById(lineElementId(cited))
      // A search may have filtered the line out; then nothing scrolls.
      if (!element) return
      // on a long way the lines between would have to be drawn
      const isFar = Math.abs(element.getBoundingClientRect().top) > 2 * innerHeight
      element.scrollIntoView({ block: 'center', behavior: still || isFar ? 'instant' : 'smooth' })
    }, JUMP_AFTER_MS)
    return () => clearTimeout(timer)
  }, [cited, still])
}
