import {
  hiddenPillView,
  type PillError,
  type PillEvent,
  type PillNotice,
  type PillView,
  reducePillView,
} from '../../../common/dictation/pill-view.ts'

/** What the pill shows now, and the timer that hides it. */
export class PillState {
  readonly #show: (view: PillView) => void
  #view = hiddenPillView
  #timer: NodeJS.Timeout | undefined

  constructor(show: (view: PillView) => void) {
    this.#show = show
  }

  get view(): PillView {
    return this.#view
  }

  send(event: PillEvent): void {
    const view = reducePillView(this.#view, event)
    if (view === this.#view) return
    this.#view = view
    this.#show(view)
    clearTimeout(this.#timer)
    const { hideAt } = view
    if (hideAt !== null)
      this.#timer = setTimeout(() => this.send({ type: 'tick', t: hideAt }), hideAt - Date.now())
  }

  notice(kind: PillNotice, more?: { undoId: string; detail: string }): void {
    this.send({ type: 'notice', kind, ...more, t: Date.now() })
  }

  error(kind: PillError): void {
    this.send({ type: 'error', kind, t: Date.now() })
  }

  clearError(kind: PillError): void {
    this.send({ type: 'clearError', kind })
  }

  dismiss(): void {
    this.send({ type: 'dismiss' })
  }

  /** The page hid a view whose time was up. */
  expire(): void {
    this.send({ type: 'tick', t: Date.now() })
  }
}
