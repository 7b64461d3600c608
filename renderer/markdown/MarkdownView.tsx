import type { Token } from 'markdown-it'
import { createElement, Fragment, memo, type ReactNode } from 'react'
import { CitationButton } from '../kit/CitationButton.tsx'
import { classNames } from '../kit/class-names.ts'
import { shownName } from '../speakers/shown-name.ts'
import styles from './MarkdownView.module.css'
import { modelBlocks, readBlock } from './model-text.ts'

export interface Passages {
  /** With it, keys like "[S3]" and "[N12]" become buttons that answer the key. */
  onPassage?: (key: string) => void
  passageTitle?: (key: string) => string | null | undefined
  passageLabel?: (key: string) => string
}

interface MarkdownViewProps extends Passages {
  source: string | null | undefined
  isStreaming?: boolean
  className?: string
}

/** Shows what language models write. */
export const MarkdownView = memo(function MarkdownView({
  source,
  isStreaming,
  className,
  ...passages
}: MarkdownViewProps) {
  if (!source) return null
  return (
    <ModelText
      source={source}
      isStreaming={isStreaming}
      className={className}
      drawText={text => (text === '\n' ? ' ' : drawPassages(text, passages))}
    />
  )
})

/** Also gets the line breaks inside a paragraph, each as a text of its own. */
type DrawText = (text: string) => ReactNode

interface Element {
  token: Token
  content: ReactNode[]
}

interface ModelTextProps {
  source: string
  isStreaming?: boolean
  className?: string
  drawText: DrawText
}

export function ModelText({ source, className, ...drawing }: ModelTextProps) {
  return (
    <div className={classNames(styles.text, className)}>
      {modelBlocks(shownName(source), drawing.isStreaming).map((block, i) => (
        <Block key={i} source={block} {...drawing} />
      ))}
    </div>
  )
}

/** With each piece of a streamed answer, only the block that it belongs to is drawn again. */
const Block = memo(
  ({ source, drawText }: ModelTextProps) => drawBlock(source, drawText),
  (before, { source, isStreaming }) => isStreaming === true && source === before.source,
)

/** Markup in the text is text: only what the reader found becomes an element. */
function drawBlock(source: string, drawText: DrawText): ReactNode {
  const page: ReactNode[] = []
  const open: Element[] = []
  const draw = (token: Token) => {
    if (token.type === 'inline') token.children!.forEach(draw)
    else if (token.nesting > 0) open.push({ token, content: [] })
    else {
      const drawn = token.nesting < 0 ? drawElement(open.pop()!, open.at(-1)) : drawLeaf(token, drawText)
      const { content } = open.at(-1) ?? { content: page }
      content.push(drawn)
    }
  }
  readBlock(source).forEach(draw)
  return createElement(Fragment, null, ...page)
}

/** Everything else could run code, open a file of this computer or lead into the application itself. */
const SAFE_ADDRESS = /^(?:https?|mailto):/i

function drawElement({ token, content }: Element, parent?: Element): ReactNode {
  const { tag, hidden, meta } = token
  const draw = (props: object | null) => createElement(tag, props, ...content)
  switch (tag) {
    case 'a': {
      const href = token.attrGet('href')!
      if (SAFE_ADDRESS.test(href)) return draw({ href, target: '_blank', rel: 'noreferrer' })
      return createElement(Fragment, null, ...content)
    }
    case 'ol':
      return draw({ start: token.attrGet('start') })
    case 'ul':
      return draw({ className: meta?.isChecklist && styles.checklist })
    case 'li':
      if (parent?.token.tag === 'ul' && parent.token.meta?.isChecklist)
        content.unshift(<input type="checkbox" checked={meta?.checked === true} disabled readOnly />)
      return draw({ dir: 'auto' })
    case 'blockquote':
      return draw({ dir: 'auto' })
    case 'table':
      return (
        <div dir="auto" className={styles.table}>
          {draw(null)}
        </div>
      )
    default:
      return hidden ? createElement(Fragment, null, ...content) : draw(null)
  }
}

/** Such as an address. */
const LONG_WORD = /[!-~]{50}/

function drawLeaf({ type, tag, content }: Token, drawText: DrawText): ReactNode {
  switch (type) {
    case 'text':
      return LONG_WORD.test(content) ? (
        <span className={styles.address}>{drawText(content)}</span>
      ) : (
        drawText(content)
      )
    case 'softbreak':
      return drawText('\n')
    case 'code_inline':
      return <code>{content}</code>
    case 'fence':
      return (
        <pre>
          <code>{content}</code>
        </pre>
      )
    default:
      return createElement(tag)
  }
}

/** `keys` has one group, the key without its brackets. */
export function drawPassages(
  text: string,
  { onPassage, passageTitle, passageLabel }: Passages,
  keys = /\[([SN]\d{1,3})\]/,
): ReactNode {
  if (!onPassage) return text
  // every second part is a key
  return text.split(keys).map((part, i) =>
    i % 2 === 0 ? (
      part
    ) : (
      <CitationButton
        key={i}
        data-testid={`passage-cite-${part}`}
        title={passageTitle?.(part) || part}
        onClick={() => onPassage(part)}
      >
        {passageLabel?.(part) ?? part}
      </CitationButton>
    ),
  )
}
