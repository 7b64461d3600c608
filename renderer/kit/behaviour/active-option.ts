import { type ComponentProps, type KeyboardEvent, useId, useState } from 'react'
import { isComposing } from './composing.ts'

export interface ActiveOption {
  active: number
  /** Goes back to the initial option. */
  reset: () => void
  listId: string
  /** For the search field. */
  fieldProps: ComponentProps<'input'>
  onKeyDown: (event: KeyboardEvent) => void
  optionProps: (position: number) => ComponentProps<'div'>
}

/** A list box that is always open under its search field. The arrows wrap around; the focus stays in the field. */
export function useActiveOption(
  count: number,
  choose: (position: number) => void,
  initial = 0,
): ActiveOption {
  const listId = useId()
  const [wanted, setActive] = useState<number>()
  const active = Math.max(0, Math.min(wanted ?? initial, count - 1))
  const optionId = (position: number) => `${listId}-option-${position}`

  const onKeyDown = (event: KeyboardEvent) => {
    if (count === 0 || isComposing(event)) return
    const next = { ArrowDown: active + 1, ArrowUp: active + count - 1, Home: 0, End: count - 1 }[event.key]
    if (next !== undefined) setActive(next % count)
    else if (event.key === 'Enter') choose(active)
    else return
    event.preventDefault()
  }
  return {
    active,
    reset: () => setActive(undefined),
    listId,
    onKeyDown,
    fieldProps: {
      role: 'combobox',
      autoComplete: 'off',
      spellCheck: false,
      'aria-expanded': true,
      'aria-autocomplete': 'list',
      'aria-controls': listId,
      'aria-activedescendant': count > 0 ? optionId(active) : undefined,
      onKeyDown,
    },
    optionProps: position => ({
      id: optionId(position),
      ref: position === active ? scrollIntoView : undefined,
      role: 'option',
      'aria-selected': position === active,
      // a list that scrolls under a resting mouse must not choose for who types
      onMouseMove: ({ movementX, movementY }) => {
        if (movementX || movementY) setActive(position)
      },
      onClick: () => choose(position),
    }),
  }
}

export function scrollIntoView(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' })
}
