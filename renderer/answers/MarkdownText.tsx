/*
 * Renders Markdown through ModelText and puts buttons in place of bracketed references. ModelText
 * hands its text to drawText, where a lone newline becomes a line break and the rest goes to
 * drawCitations. Line references are cut out there first, and what lies between them goes to
 * drawPassages.
 */
import { Fragment, type ReactNode } from 'react'
import { CitationButton } from '../kit/CitationButton.tsx'
import { classNames } from '../kit/class-names.ts'
import view from '../markdown/MarkdownView.module.css'
import { drawPassages, ModelText, type Passages } from '../markdown/MarkdownView.tsx'
import { type Translate, useTranslate } from '../texts/language.tsx'
import { citedLines, LINE_CITATION } from './cited-lines.ts'

const PASSAGE_KEY = /\[([SHN]\d{1,3})\]/

export interface CitationHandlers extends Passages {
  /** Gets the number of a transcript line, counted from 1. */
  onCitation?: (line: number) => void
  /**
   * The tooltip of a line's chip. Without this function, the chip shows the general text with the
   * line number.
   */
  citationTitle?: (line: number) => string
}

/** A model's answer, with its citations as chips and its lines as they were written. */
export function MarkdownText({
  text,
  isStreaming,
  className,
  ...handlers
}: CitationHandlers & { text: string; isStreaming?: boolean; className?: string }) {
  const t = useTranslate()
  return (
    <ModelText
      source={text}
      isStreaming={isStreaming}
      className={classNames(view.compact, className)}
      drawText={part => (part === '\n' ? <br /> : drawCitations(part, handlers, t))}
    />
  )
}

function drawCitations(text: string, handlers: CitationHandlers, t: Translate): ReactNode {
  // LINE_CITATION has a single capture group, so split leaves the captured numbers at the odd
  // places: "a [3-5] b" gives "a ", "3-5" and " b". Another group would shift that pattern.
  const { onCitation, citationTitle, ...passages } = handlers
  // every second part names lines
  return text.split(LINE_CITATION).map((part, i) => (
    <Fragment key={i}>
      {i % 2 === 0
        ? drawPassages(part, passages, PASSAGE_KEY)
        : citedLines(part).map(({ line, label }, j) => (
            <CitationButton
              key={j}
              title={citationTitle?.(line) ?? t('citations.goToLine', { n: line })}
              onClick={() => onCitation?.(line)}
            >
              {label}
            </CitationButton>
          ))}
    </Fragment>
  ))
}
