import { Fragment, type ReactNode } from 'react'
import { CitationButton } from '../kit/CitationButton.tsx'
import { classNames } from '../kit/class-names.ts'
import { drawBlocks, drawPassages, type Passages } from '../markdown/MarkdownView.tsx'
import { type Translate, useTranslate } from '../texts/language.tsx'
import styles from './MarkdownText.module.css'
import { citedLines, LINE_CITATION, PASSAGE_KEY, parseAnswer } from './parse-answer.ts'

export interface CitationHandlers extends Passages {
  /** Gets the number of a transcript line, counted from 1. */
  onCitation?: (line: number) => void
  citationTitle?: (line: number) => string
}

/** A model's answer, with its citations as chips. Whatever markup it holds is shown as text. */
export function MarkdownText({
  text,
  className,
  ...handlers
}: CitationHandlers & { text: string; className?: string }) {
  const t = useTranslate()
  return (
    <div className={classNames(styles.text, className)}>
      {drawBlocks(parseAnswer(text), part => drawCitations(part, handlers, t))}
    </div>
  )
}

function drawCitations(text: string, handlers: CitationHandlers, t: Translate): ReactNode {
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
