import { LoaderCircle } from 'lucide-react'
import styles from './Spinner.module.css'

/** Beside a text that says what is going on. */
export function Spinner({ size = 16 }: { size?: number }) {
  return <LoaderCircle size={size} aria-hidden className={styles.spinner} />
}
