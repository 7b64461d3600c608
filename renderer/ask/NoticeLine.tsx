/*
 * Shows the current notice as a status line that assistive technology can announce, with its text
 * repeated in the tooltip and an Undo button only if the notice brings an undo function.
 */
import { Button } from '../kit/Button.tsx'
import layout from '../kit/layout.module.css'
import { useTranslate } from '../texts/language.tsx'
import type { Notice } from './notice.ts'
import styles from './VaultHome.module.css'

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
