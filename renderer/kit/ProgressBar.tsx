/*
 * Draws a native progress bar with its value clamped: 130 becomes 100, -5 becomes 0.
 */
import styles from './ProgressBar.module.css'

export function ProgressBar({ percent, label }: { percent: number; label: string }) {
  return (
    <progress
      className={styles.bar}
      aria-label={label}
      max={100}
      value={Math.min(100, Math.max(0, percent))}
    />
  )
}
