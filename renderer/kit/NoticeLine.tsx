/*
 * Shows a notice as a status line, with an undo button only if the notice carries an undo.
 * Clicking it just calls that function; the line stays until the caller passes another notice or
 * null.
 */
import { useTranslate } from '../texts/language.tsx'
import { Button } from './Button.tsx'
import layout from './layout.module.css'
import styles from './NoticeLine.module.css'
import type { Notice } from './notice.ts'

export function NoticeLine({ notice }: { notice: Notice | null }) {
  const t = useTranslate()
  if (!notice) return null
  return (
    <div role="status" className={styles.notice}>
      <p className={layout.oneLine} title={notice.text}>
        {notice.text}
      </p>
      {notice.undo && (
        <Button variant="ghost" size="xs" className={layout.end} onClick={notice.undo}>
          {t('vault.undo')}
        </Button>
      )}
    </div>
  )
}
