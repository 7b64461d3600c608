/*
 * Draws a link or mention inside the note's text with the label that the resolver currently gives
 * it. The resolver comes through a context, so a new one renders the tokens again without a change
 * to the document.
 */
import { NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import { createContext, use } from 'react'
import { useTranslate } from '../../texts/language.tsx'
import styles from './NoteEditor.module.css'
import type { NoteTokenAttributes } from './note-token.ts'
import type { NoteTokenResolver } from './token-resolver.ts'

/**
 * Without a provider a token falls back to its stored label or its id, counts as `ok`, and does
 * nothing when clicked.
 */
export const ResolverContext = createContext<NoteTokenResolver | null>(null)

/**
 * There is no entry for `ok`, which is checked before the lookup.
 */
const TOOLTIPS = { deleted: 'notesFeature.meetingDeleted', pending: 'notesFeature.pendingLink' } as const

export function NoteTokenView({ node }: ReactNodeViewProps) {
  const t = useTranslate()
  const resolver = use(ResolverContext)
  const token = node.attrs as NoteTokenAttributes
  const { label, state } = resolver?.resolve(token) ?? { label: token.label || token.id, state: 'ok' }
  return (
    <NodeViewWrapper
      as="span"
      role="link"
      className={styles.token}
      data-kind={token.kind}
      data-state={state}
      aria-disabled={state !== 'ok'}
      title={state === 'ok' ? undefined : t(TOOLTIPS[state])}
      onClick={() => resolver?.open(token)}
    >
      {token.kind === 'mention' && state !== 'deleted' ? `@${label}` : label}
    </NodeViewWrapper>
  )
}
