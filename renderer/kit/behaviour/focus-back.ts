import { type RefCallback, useState } from 'react'

/**
 * For a text that turns into a field and back: whoever ends the field with the keyboard goes on from the text. Where
 * the same kind of element holds both, one needs a key.
 */
export function useFocusBack(): { text: RefCallback<HTMLElement>; field: RefCallback<HTMLElement> } {
  const [refs] = useState(() => {
    let endedInside = false
    return {
      field: (element: HTMLElement | null) => () => {
        endedInside = Boolean(element?.contains(document.activeElement))
      },
      text: (element: HTMLElement | null) => {
        if (endedInside) element?.focus({ preventScroll: true })
        endedInside = false
      },
    }
  })
  return refs
}
