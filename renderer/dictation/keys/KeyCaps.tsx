import { useTranslate } from '../../texts/language.tsx'
import styles from './keys.module.css'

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

/** `text` holds one "{key}". */
export function TextWithKeyCaps({ text, label }: { text: string; label: string | null }) {
  const [before, after] = text.split('{key}')
  return (
    <>
      {before}
      {after !== undefined && <KeyCaps label={label} />}
      {after}
    </>
  )
}
