/*
 * Shows a titled side panel while the memory store says that it is open, and renders nothing
 * otherwise. The open state lives in the store and the close button calls the store's own action,
 * so other components can open the panel without a link to this one.
 */
import { X } from 'lucide-react'
import { Button } from '../kit/Button.tsx'
import { useTranslate } from '../texts/language.tsx'
import { useMemoryStore } from './memory-store.ts'
import styles from './ResearchDrawer.module.css'

/** The background searches, beside whatever view shows. */
export function ResearchDrawer() {
  const t = useTranslate()
  const { drawerOpen, closeDrawer } = useMemoryStore()
  if (!drawerOpen) return null
  return (
    <aside className={styles.drawer} aria-label={t('memory.research.title')}>
      <header className={styles.header}>
        <h2>{t('memory.research.title')}</h2>
        <Button
          variant="ghost"
          size="iconSm"
          aria-label={t('memory.research.close')}
          title={t('memory.research.close')}
          onClick={closeDrawer}
        >
          <X size={16} />
        </Button>
      </header>
      <p className={styles.empty}>{t('memory.research.empty')}</p>
    </aside>
  )
}
