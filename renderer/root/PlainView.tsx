import { pageClass } from '../kit/fields.ts'
import type { TextKey } from '../texts/dictionary.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './PlainView.module.css'

/** A page that has nothing to show yet: its title and one sentence. */
export function PlainView({ title, text }: { title: TextKey; text?: TextKey }) {
  const t = useTranslate()
  return (
    <div className={pageClass}>
      <h1 className={styles.title}>{t(title)}</h1>
      {text && <p className={styles.text}>{t(text)}</p>}
    </div>
  )
}
