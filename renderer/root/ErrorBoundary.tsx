/*
 * Catches errors thrown while the tree below it renders, reports them to the log and puts a panel
 * in place of the tree. React first derives the failed state, then calls the reporting method.
 * Nothing sets the state back, so the way out is the button that reloads the window.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { Button } from '../kit/Button.tsx'
import { letWindowClose } from '../session/meeting-session.ts'
import { translateNow } from '../texts/translate.ts'
import styles from './ErrorBoundary.module.css'

/** A page that can't be drawn says so and offers to load again; recordings go on in the meantime. */
export class ErrorBoundary extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo): void {
    // Stands before the report and outside its try, so a failing log can't keep it from running.
    letWindowClose()
    const stack = `${error.stack ?? ''}\n--- component stack ---${componentStack}`
    try {
      bridge()?.log.rendererError('renderer-boundary', error.message || 'render error', stack)
    } catch {
      // the panel below matters more
    }
    console.error('[ErrorBoundary] render error:', error, componentStack)
  }

  /**
   * Texts come from translateNow, since a class component can't call the hook.
   */
  override render(): ReactNode {
    if (!this.state.failed) return this.props.children
    return (
      <main className={styles.panel}>
        <h1>{translateNow('errorBoundary.title')}</h1>
        <p>{translateNow('errorBoundary.body')}</p>
        <p className={styles.hint}>{translateNow('errorBoundary.hint')}</p>
        <Button onClick={() => location.reload()}>{translateNow('errorBoundary.reload')}</Button>
      </main>
    )
  }
}
