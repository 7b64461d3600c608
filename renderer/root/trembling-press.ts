const TREMBLE_PX = 8
/** A quick hand moves farther, though less than who marks "no". */
const QUICK_TREMBLE_PX = 10
const QUICK_MS = 250
const TREMBLE_LETTERS = 2

/**
 * A hand that trembles marks a letter or two, and labels and lines take the click for the end of marking text. So the
 * letters are given back before anybody hears of it.
 */
export function forgiveTrembling(): void {
  let press = { x: 0, y: 0, at: 0, marks: false }
  window.addEventListener(
    'mousedown',
    ({ clientX: x, clientY: y, timeStamp: at }) => {
      press = { x, y, at, marks: false }
    },
    true,
  )
  // a press on a button leaves what was marked before
  window.addEventListener('selectstart', () => {
    press.marks = true
  })
  window.addEventListener(
    'click',
    ({ detail, shiftKey, clientX, clientY, timeStamp }) => {
      const reach = timeStamp - press.at < QUICK_MS ? QUICK_TREMBLE_PX : TREMBLE_PX
      const isStill = Math.hypot(clientX - press.x, clientY - press.y) <= reach
      if (detail !== 1 || shiftKey || !press.marks || !isStill) return
      const selection = getSelection()
      const isWriting = document.activeElement?.matches(':read-write')
      if (!selection?.anchorNode || isWriting || selection.toString().length > TREMBLE_LETTERS) return
      selection.collapse(selection.anchorNode, selection.anchorOffset)
    },
    true,
  )
}
