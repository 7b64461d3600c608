/*
 * Starts the page: first the handlers for uncaught errors, then the window-wide press rules, then
 * the React tree. The handlers come first so that a failure in the later steps still reaches the
 * log.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { createRoot } from 'react-dom/client'
import { bridge } from '../bridge/pellwyn.ts'
import { queryClient } from '../bridge/query.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { I18nProvider } from '../texts/language.tsx'
import '../kit/base.css'
import { AppRoot } from './AppRoot.tsx'
import { ErrorBoundary } from './ErrorBoundary.tsx'
import { pressOnce } from './press-once.ts'
import { forgiveTrembling } from './trembling-press.ts'

Object.assign(globalThis, { __meetingStore: useMeetingStore })

/** What no code caught ends in the error log; reporting it never causes another error. */
function report(source: string, reason: unknown, message: string | undefined, otherwise: string): void {
  try {
    // The first text that isn't empty wins. A promise rejected with 'timeout' reports "timeout";
    // one rejected with undefined reports "unhandled rejection".
    const said = message || (reason ? ((reason as Error).message ?? String(reason)) : '') || otherwise
    bridge()?.log.rendererError(source, said, (reason as Error | undefined)?.stack)
  } catch {
    // there is nobody left to tell
  }
}
window.addEventListener('error', event =>
  report('window.onerror', event.error, event.message, 'uncaught error'),
)
window.addEventListener('unhandledrejection', event =>
  report('unhandledrejection', event.reason, undefined, 'unhandled rejection'),
)

// Capture listeners on the window run in the order they were added. A click that pressOnce stops
// therefore never reaches forgiveTrembling.
pressOnce()
forgiveTrembling()
// The error boundary covers the query client and the app, but not the language provider around it.
createRoot(document.getElementById('root') as HTMLElement).render(
  <I18nProvider>
    <ErrorBoundary>
      <QueryClientProvider client={queryClient}>
        <AppRoot />
      </QueryClientProvider>
    </ErrorBoundary>
  </I18nProvider>,
)
