import { CitationButton } from '../kit/CitationButton.tsx'
import { classNames } from '../kit/class-names.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './MarkdownText.module.css'
import { groupByKind, type ListItem, parseAnswer, parseAnswerLine } from './parse-answer.ts'

export interface CitationHandlers {
  /** Gets the number of a transcript line, counted from 1. */
  onCitation?: (line: number) => void
  citationTitle?: (line: number) => string
  /** Without it, keys such as [S1] stay plain text. */
  onPassage?: (key: string) => void
  passageTitle?: (key: string) => string | null | undefined
}

/** A model's answer, with its citations as chips. Whatever markup it holds is shown as text. */
export function MarkdownText({
  text,
  className,
  ...handlers
}: CitationHandlers & { text: string; className?: string }) {
  return (
    <div className={classNames(styles.text, className)}>
      {parseAnswer(text).map((block, i) =>
        block.type === 'list' ? (
          <Lists key={i} items={block.items} handlers={handlers} />
        ) : (
          <p key={i} className={block.type === 'heading' ? styles.heading : undefined}>
            <Inline text={block.content} handlers={handlers} />
          </p>
        ),
      )}
    </div>
  )
}

function Lists({ items, handlers }: { items: ListItem[]; handlers: CitationHandlers }) {
  return groupByKind(items).map((group, i) => {
    const rows = group.map((item, j) => (
      <li key={j}>
        <Inline text={item.content} handlers={handlers} />
        <Lists items={item.children} handlers={handlers} />
      </li>
    ))
    return group[0]?.ordered ? (
      <ol key={i} start={group[0].number || 1}>
        {rows}
      </ol>
    ) : (
      <ul key={i}>{rows}</ul>
    )
  })
}

function Inline({ text, handlers }: { text: string; handlers: CitationHandlers }) {
  const t = useTranslate()
  const { onCitation, citationTitle, onPassage, passageTitle } = handlers
  return parseAnswerLine(text, Boolean(onPassage)).map((piece, i) => {
    switch (piece.type) {
      case 'bold':
        return <strong key={i}>{piece.text}</strong>
      case 'code':
        return <code key={i}>{piece.text}</code>
      case 'passage':
        return (
          <CitationButton
            key={i}
            data-testid={`passage-cite-${piece.text}`}
            title={passageTitle?.(piece.text) || piece.text}
            onClick={() => onPassage?.(piece.text)}
          >
            {piece.text}
          </CitationButton>
        )
      case 'line':
        return (
          <CitationButton
            key={i}
            title={citationTitle?.(piece.line) ?? t('citations.goToLine', { n: piece.line })}
            onClick={() => onCitation?.(piece.line)}
          >
            {piece.text}
          </CitationButton>
        )
      default:
        return piece.text
    }
  })
}
