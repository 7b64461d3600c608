import { Fragment, memo, type ReactNode } from 'react'
import { CitationButton } from '../kit/CitationButton.tsx'
import { classNames } from '../kit/class-names.ts'
import styles from './MarkdownView.module.css'
import { type Block, type Inline, isSafeAddress, type List, parseMarkdown } from './parse-markdown.ts'

export interface Passages {
  /** With it, keys like "[S3]" and "[N12]" become buttons that answer the key. */
  onPassage?: (key: string) => void
  passageTitle?: (key: string) => string | null | undefined
  passageLabel?: (key: string) => string
}

interface MarkdownViewProps extends Passages {
  source: string | null | undefined
  className?: string
}

/** Shows what language models write. */
export const MarkdownView = memo(function MarkdownView({
  source,
  className,
  ...passages
}: MarkdownViewProps) {
  if (!source) return null
  return (
    <div className={classNames(styles.text, className)}>
      {drawBlocks(parseMarkdown(source), text => drawPassages(text, passages))}
    </div>
  )
})

/** A text's parts have no other identity than their place. */
function inOrder<Part>(parts: Part[], draw: (part: Part) => ReactNode): ReactNode {
  return parts.map((part, i) => <Fragment key={i}>{draw(part)}</Fragment>)
}

type DrawText = (text: string) => ReactNode

export function drawBlocks(blocks: Block[], drawText: DrawText): ReactNode {
  return inOrder(blocks, block => drawBlock(block, drawText))
}

function drawBlock(block: Block, drawText: DrawText): ReactNode {
  switch (block.type) {
    case 'hr':
      return <hr />
    case 'code':
      return (
        <pre>
          <code>{block.value}</code>
        </pre>
      )
    case 'list':
      return drawList(block, drawText)
    case 'table':
      return drawTable(block.rows, drawText)
    case 'heading': {
      const Heading = `h${block.level}` as 'h1'
      return <Heading>{drawInline(block.content, drawText)}</Heading>
    }
    case 'blockquote':
      return <blockquote>{drawInline(block.content, drawText)}</blockquote>
    default:
      return <p>{drawInline(block.content, drawText)}</p>
  }
}

function drawList({ ordered, start, items }: List, drawText: DrawText): ReactNode {
  const isChecklist = !ordered && items.some(({ checked }) => checked !== null)
  const Tag = (ordered ? 'ol' : 'ul') as 'ol'
  return (
    <Tag className={isChecklist ? styles.checklist : undefined} start={start ?? undefined}>
      {inOrder(items, ({ checked, content, children }) => (
        <li>
          {isChecklist && <input type="checkbox" checked={checked === true} disabled readOnly />}
          <span>{drawInline(content, drawText)}</span>
          {inOrder(children, list => drawList(list, drawText))}
        </li>
      ))}
    </Tag>
  )
}

function drawTable([head = [], ...rows]: Inline[][][], drawText: DrawText): ReactNode {
  return (
    <div className={styles.table}>
      <table>
        <thead>
          <tr>
            {inOrder(head, cell => (
              <th>{drawInline(cell, drawText)}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {inOrder(rows, cells => (
            <tr>
              {inOrder(cells, cell => (
                <td>{drawInline(cell, drawText)}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}

function drawInline(nodes: Inline[], drawText: DrawText): ReactNode {
  return inOrder(nodes, node => {
    if (node.type === 'text') return drawText(node.value)
    if (node.type === 'code') return <code>{node.value}</code>
    const content = drawInline(node.content, drawText)
    if (node.type === 'strong') return <strong>{content}</strong>
    if (node.type === 'em') return <em>{content}</em>
    // "/notes" and "#top" would be resolved against the application's own address and handed to the browser
    if (!isSafeAddress(node.href) || /^\s*[/#]/.test(node.href)) return content
    return (
      <a href={node.href} target="_blank" rel="noreferrer">
        {content}
      </a>
    )
  })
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
