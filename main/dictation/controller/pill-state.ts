import {
  hiddenPillView,
  isListening,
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
  /** What can't be told yet, by its notice or error: somebody is speaking, or reads another notice. */
  readonly #waiting = new Map<string | null, PillEvent>()
  /** What the view came from. */
  #shown: PillEvent = { type: 'dismiss' }

  constructor(show: (view: PillView) => void) {
    this.#show = show
  }

  get view(): PillView {
    return this.#view
  }

  send(given: PillEvent): void {
    let event = given
    const { phase, notice, error } = this.#view
    let view = reducePillView(this.#view, event)
    if (view === this.#view) return
    const waits = isListening(phase)
      ? view.phase === 'notice' || view.phase === 'error'
      : event.type === 'notice' && phase === 'notice' && event.kind !== notice
    if (waits) return void this.#waiting.set(view.notice ?? view.error, event)
    // it was about an earlier dictation, and nobody has read it yet
    if ((notice || error) && (view.phase === 'working' || view.phase === 'done'))
      this.#waiting.set(notice ?? error, this.#shown)
    const [waiting] = this.#waiting
    if (waiting && (!view.visible || view.phase === 'done')) {
      this.#waiting.delete(waiting[0])
      event = waiting[1]
      view = reducePillView(view, { ...event, t: Date.now() } as PillEvent)
    }
    this.#shown = event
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
    this.#waiting.delete(kind)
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
