import type { ComponentProps } from 'react'
import styles from './CitationButton.module.css'

const CITATION_CHIP_CLASS = styles.chip

/** The small pill inside a text that leads to what the text rests on. It isn't copied with the text. */
export function CitationButton({ onClick, ...rest }: ComponentProps<'button'> & { onClick?: () => void }) {
  return (
    <button
      type="button"
      data-citation
      className={CITATION_CHIP_CLASS}
      onClick={event => {
        // the text may stand in a card that opens on a click
        event.stopPropagation()
        onClick?.()
      }}
      {...rest}
    />
  )
}
