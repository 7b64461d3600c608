const TREMBLE_PX = 8
const TREMBLE_LETTERS = 2

/**
 * A hand that trembles marks a letter or two, and labels and lines take the click for the end of marking text. So the
 * letters are given back before anybody hears of it.
 */
export function forgiveTrembling(): void {
  let press = { x: 0, y: 0, marks: false }
  window.addEventListener(
    'mousedown',
    ({ clientX: x, clientY: y }) => {
      press = { x, y, marks: false }
    },
    true,
  )
  // a press on a button leaves what was marked before
  window.addEventListener('selectstart', () => {
    press.marks = true
  })
  window.addEventListener(
    'click',
    ({ detail, shiftKey, clientX, clientY }) => {
      const isStill = Math.hypot(clientX - press.x, clientY - press.y) <= TREMBLE_PX
      if (detail !== 1 || shiftKey || !press.marks || !isStill) return
      const selection = getSelection()
      const isWriting = document.activeElement?.matches(':read-write')
      if (!selection?.anchorNode || isWriting || selection.toString().length > TREMBLE_LETTERS) return
      selection.collapse(selection.anchorNode, selection.anchorOffset)
    },
    true,
  )
}
