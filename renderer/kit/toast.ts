export interface ToastEvent {
  kind?: 'info' | 'success' | 'error'
  message: string
}

export const TOAST_EVENT = 'pellwyn:toast'

/** Shows a sentence in the corner of the main window for a few seconds. */
export function showToast(message: string, kind: ToastEvent['kind'] = 'info'): void {
  window.dispatchEvent(new CustomEvent<ToastEvent>(TOAST_EVENT, { detail: { kind, message } }))
}
