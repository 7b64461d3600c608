/*
 * Draws one step of a tour: it dims the window around a lit frame, rings that frame and places a
 * card with the text and buttons. It keeps no state and measures nothing; the sizes come in as
 * props, and the placement functions turn them into the card's position.
 */
import type { CSSProperties, ReactNode } from 'react'
import layout from '../kit/layout.module.css'
import { type Box, centreTourCard, placeTourCard, type Size } from './placement.ts'
import styles from './TourOverlay.module.css'

interface TourOverlayProps {
  elementName: string
  /** Without one the whole window is dimmed. */
  frame: Box | null
  window: Size
  card: Size
  count: string
  title: string
  body: string
  /** The buttons. */
  children: ReactNode
}

export function TourOverlay({
  elementName,
  frame,
  window,
  card,
  count,
  title,
  body,
  children,
}: TourOverlayProps) {
  // `window` is the measured size from the props here, not the browser's global.
  const { left, top } = frame ? placeTourCard(frame, card, window) : centreTourCard(card, window)
  return (
    <div className={styles.overlay} data-testid={elementName}>
      {Object.entries(dimPanels(frame)).map(([side, place]) => (
        <div key={side} className={styles.dim} style={place} />
      ))}
      {frame && <div className={styles.ring} style={frame} />}
      <section
        aria-live="polite"
        aria-label={title}
        className={styles.card}
        style={{ left, top, width: card.width, minHeight: card.height }}
      >
        <p className={layout.small}>{count}</p>
        <h2 className={layout.heading}>{title}</h2>
        <p className={styles.body}>{body}</p>
        <div className={styles.buttons}>{children}</div>
      </section>
    </div>
  )
}

/** Four panels, not one with a hole: the lit control stays clickable. */
function dimPanels(frame: Box | null): Record<string, CSSProperties> {
  if (!frame) return { above: { inset: 0 } }
  const { left, top, width, height } = frame
  // The side panels span only the frame's height, so no strip is dimmed twice. A frame can start
  // outside the window, say at left -2; the width is then held at 0, because CSS drops a negative
  // one.
  return {
    above: { inset: '0 0 auto', height: Math.max(0, top) },
    below: { inset: `${top + height}px 0 0` },
    left: { top, height, left: 0, width: Math.max(0, left) },
    right: { top, height, left: left + width, right: 0 },
  }
}
