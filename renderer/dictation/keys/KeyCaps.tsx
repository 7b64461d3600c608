/*
 * Draws a trigger's label as separate key caps, alone or inside a sentence.
 */
import { Fragment } from 'react'
import { useTranslate } from '../../texts/language.tsx'
import styles from './keys.module.css'

/**
 * A label such as "Ctrl + V" becomes two caps, while null shows the text for no key.
 */
export function KeyCaps({ label }: { label: string | null }) {
  const t = useTranslate()
  return (
    <span className={styles.caps}>
      {(label ?? t('dictation.keys.none')).split(' + ').map(key => (
        <kbd key={key}>{key}</kbd>
      ))}
    </span>
  )
}

/** The key stands wherever `text` has "{key}". */
export function TextWithKeyCaps({ text, label }: { text: string; label: string | null }) {
  // "Hold {key} now" splits into two parts, and the cap goes before each part but the first.
  return (
    <>
      {text.split('{key}').map((part, i) => (
        <Fragment key={i}>
          {i > 0 && <KeyCaps label={label} />}
          {part}
        </Fragment>
      ))}
    </>
  )
}
