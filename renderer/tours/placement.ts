/**
 * Works out where a tour's lit frame and its card go, in window pixels, from plain rectangles and
 * without touching the page. `frameAround` pads a target's box, and `placeTourCard` sets the card
 * beside such a frame; without a frame the card is centred.
 */
export interface Size {
  width: number
  height: number
}
export interface Box extends Size {
  left: number
  top: number
}

const MARGIN = 12
const FRAME_PADDING = 6
const tourCardGap = 14

export function frameAround({ left, top, width, height }: Box): Box {
  return {
    left: left - FRAME_PADDING,
    top: top - FRAME_PADDING,
    width: width + 2 * FRAME_PADDING,
    height: height + 2 * FRAME_PADDING,
  }
}

/**
 * Tries right, then below, then above. For a frame at left 10, 100 wide, a card 300 wide starts at
 * 10 + 100 + 14 = 124; it ends with its margin at 436, which fits a window of 1200.
 */
export function placeTourCard(
  frame: Box,
  card: Size,
  window: Size,
): { left: number; top: number; side: 'right' | 'below' | 'above' } {
  // The outer `max` wins when the card is larger than the window, so its top left corner stays in
  // view.
  const clamp = (value: number, side: keyof Size) =>
    Math.max(MARGIN, Math.min(window[side] - card[side] - MARGIN, value))

  const right = frame.left + frame.width + tourCardGap
  if (right + card.width + MARGIN <= window.width && frame.left < window.width / 3) {
    return {
      left: right,
      top: clamp(frame.top + frame.height / 2 - card.height / 2, 'height'),
      side: 'right',
    }
  }
  const left = clamp(frame.left, 'width')
  const below = frame.top + frame.height + tourCardGap
  if (below + card.height + MARGIN <= window.height) return { left, top: below, side: 'below' }
  return { left, top: clamp(frame.top - tourCardGap - card.height, 'height'), side: 'above' }
}

/** For a step that points at nothing. */
export function centreTourCard(card: Size, window: Size): { left: number; top: number } {
  return {
    left: Math.max(MARGIN, (window.width - card.width - 120) / 2),
    top: Math.max(MARGIN, (window.height - card.height) / 2),
  }
}
