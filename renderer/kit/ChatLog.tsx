import { type ReactNode, useLayoutEffect, useRef } from 'react'
import styles from './ChatLog.module.css'
import { classNames } from './class-names.ts'

interface ChatLogProps {
  /** With every change the log scrolls to its end. */
  turns: readonly unknown[]
  className?: string
  children: ReactNode
}

/** What was asked and answered, above a chat's composer. */
export function ChatLog({ turns, className, children }: ChatLogProps) {
  const log = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (turns.length > 0) log.current?.scrollTo({ top: log.current.scrollHeight })
  }, [turns])
  return (
    <div ref={log} className={classNames(styles.log, className)}>
      {children}
    </div>
  )
}

export function ChatQuestion({ text, className }: { text: string; className?: string }) {
  return (
    <p dir="auto" className={classNames(styles.question, className)}>
      {text}
    </p>
  )
}

/** Three dots, for as long as an answer has no text. */
export function ThinkingDots() {
  return (
    <span aria-hidden className={styles.dots}>
      <span />
      <span />
      <span />
    </span>
  )
}
