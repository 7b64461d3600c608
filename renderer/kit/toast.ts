import { bridge } from '../bridge/pellwyn.ts'
import { translateNow } from '../texts/translate.ts'

export interface ToastEvent {
  kind?: 'info' | 'success' | 'error'
  message: string
  /** Stands beside the message; Ctrl+Z does the same. */
  undo?: () => unknown
}

const TOAST_EVENT = 'pellwyn:toast'

/** Shows a sentence in the corner of the main window for a few seconds. */
export function showToast(message: string, kind: ToastEvent['kind'] = 'info'): void {
  dispatch({ kind, message })
}

/** Says what was done, and offers to take it back. */
export function showUndoToast(message: string, undo: () => unknown): void {
  dispatch({ kind: 'success', message, undo })
}

function dispatch(detail: ToastEvent): void {
  window.dispatchEvent(new CustomEvent<ToastEvent>(TOAST_EVENT, { detail }))
}

/** Hears every toast of the page, and the critical errors of the main process. */
export function onToast(show: (toast: ToastEvent) => void): () => void {
  const onEvent = (event: Event) => {
    const toast = (event as CustomEvent<ToastEvent | null>).detail
    if (toast?.message) show(toast)
  }
  window.addEventListener(TOAST_EVENT, onEvent)
  const unsubscribe = bridge()?.error.onCritical(({ source, message }) =>
    show({
      kind: 'error',
      message: source ? translateNow('toast.withSource', { source, message }) : message,
    }),
  )
  return () => {
    window.removeEventListener(TOAST_EVENT, onEvent)
    unsubscribe?.()
  }
}
