/*
 * Joins a text field to a floating list of options, with the text and the options owned by the
 * caller. Two pieces of state drive it: whether the list is wanted and which option is
 * highlighted. Typing and focus ask for the list, arrows and mouse move the highlight, and Enter
 * or a click selects. As the focus never moves into the list, the highlighted option is announced
 * through `aria-activedescendant`.
 */
import { Popover } from 'radix-ui'
import { type ComponentProps, type KeyboardEvent, type ReactNode, useId, useState } from 'react'
import { scrollIntoView } from './behaviour/active-option.ts'
import { isComposing } from './behaviour/composing.ts'
import { classNames } from './class-names.ts'
import { inputClass } from './fields.ts'
import styles from './floating.module.css'

interface ComboboxProps<Option>
  extends Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'onSelect' | 'onSubmit' | 'onKeyDown'> {
  /** Names the field, and is its placeholder unless one is given. */
  label: string
  value: string
  onChange: (text: string) => void
  /** Already filtered by the caller. */
  options: readonly Option[]
  /**
   * Must differ between options, as React tells the rows apart by it.
   */
  optionKey: (option: Option) => string
  renderOption: (option: Option) => ReactNode
  /**
   * Selecting doesn't call `onChange`; if the text is to change, the caller does that here.
   */
  onSelect: (option: Option) => void
  /** Enter with no option highlighted. Without it, Enter takes the first option. */
  onSubmit?: (text: string) => void
  /** Escape. Without it, Escape only closes the list. */
  onCancel?: () => void
}

/** A text field with suggestions. The focus stays in the field. */
export function Combobox<Option>({
  label,
  value,
  onChange,
  options,
  optionKey,
  renderOption,
  onSelect,
  onSubmit,
  onCancel,
  className,
  ...input
}: ComboboxProps<Option>) {
  // The options' ids are built on this one, and the field refers to them by it.
  const listId = useId()
  // Kept apart from `open`: if options arrive later while the field still wants them, the list
  // appears without another key.
  const [wanted, setWanted] = useState(false)
  // -1 means that no option is highlighted.
  const [highlight, setHighlight] = useState(-1)
  const open = wanted && options.length > 0

  const select = (option: Option) => {
    setWanted(false)
    setHighlight(-1)
    onSelect(option)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // During a composition, Enter and the arrows belong to the input method.
    if (isComposing(event)) return
    if (event.key === 'ArrowDown') {
      setWanted(true)
      // Stops at the last option. With no options the limit is -1, so nothing gets highlighted.
      setHighlight(Math.min(highlight + 1, options.length - 1))
    } else if (event.key === 'ArrowUp') setHighlight(Math.max(highlight - 1, -1))
    else if (event.key === 'Enter') {
      // At -1 the lookup gives undefined: with `onSubmit` the typed text is then submitted,
      // without it the first option is taken. A closed list offers no option, whatever the
      // highlight.
      const option = open ? (options[highlight] ?? (onSubmit ? undefined : options[0])) : undefined
      if (option !== undefined) select(option)
      else onSubmit?.(value)
    } else if (event.key === 'Escape' && (open || onCancel)) {
      setWanted(false)
      onCancel?.()
    } else return
    // Only keys handled above get here. Enter must not also submit a form around the field, nor
    // Escape reach that form's `onCancel`.
    event.preventDefault()
    event.stopPropagation()
  }

  // The caller's props are spread before the field's own, so they can replace the placeholder but
  // not the role, the value or the handlers. The caller's `onFocus` and `onBlur` are therefore
  // called by hand.
  return (
    <Popover.Root open={open}>
      <Popover.Anchor asChild>
        <input
          placeholder={label}
          autoComplete="off"
          spellCheck={false}
          {...input}
          className={classNames(inputClass, className)}
          role="combobox"
          aria-label={label}
          aria-haspopup="listbox"
          aria-autocomplete="list"
          aria-expanded={open}
          aria-controls={listId}
          aria-activedescendant={open && highlight >= 0 ? `${listId}-${highlight}` : undefined}
          value={value}
          onChange={event => {
            onChange(event.target.value)
            setWanted(true)
            // New text usually brings other options, and the old index would point at a different
            // one.
            setHighlight(-1)
          }}
          onFocus={event => {
            setWanted(true)
            input.onFocus?.(event)
          }}
          onBlur={event => {
            setWanted(false)
            input.onBlur?.(event)
          }}
          onKeyDown={onKeyDown}
        />
      </Popover.Anchor>
      <Popover.Portal>
        <Popover.Content
          id={listId}
          role="listbox"
          aria-label={label}
          align="start"
          sideOffset={4}
          collisionPadding={8}
          className={styles.options}
          onOpenAutoFocus={keepFocus}
          onCloseAutoFocus={keepFocus}
          onMouseDown={keepFocus}
        >
          {options.map((option, i) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the field handles the keys
            <div
              key={optionKey(option)}
              id={`${listId}-${i}`}
              ref={i === highlight ? scrollIntoView : undefined}
              role="option"
              tabIndex={-1}
              aria-selected={i === highlight}
              className={styles.item}
              // a list that opens under a resting mouse must not choose for who types
              onMouseMove={({ movementX, movementY }) => {
                // A browser may report a mouse move when the list appears under a still pointer;
                // its movement is 0 both ways.
                if (movementX || movementY) setHighlight(i)
              }}
              onClick={() => select(option)}
            >
              {renderOption(option)}
            </div>
          ))}
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}

/**
 * Keeps the popover from moving the focus when it opens or closes. On mouse down it also keeps the
 * field from losing focus, which would close the list before the click reached an option.
 */
function keepFocus(event: { preventDefault: () => void }): void {
  event.preventDefault()
}
