import { ArrowLeft } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from '../../kit/IconButton.tsx'
import { useTranslate } from '../../texts/language.tsx'
import layout from './layout.module.css'

/** The head of a page that was opened from another; the children are the chips under its title. */
export function BackHeader({
  title,
  onBack,
  children,
}: {
  title?: ReactNode
  onBack: () => void
  children?: ReactNode
}) {
  const t = useTranslate()
  return (
    <header className={layout.row} style={{ alignItems: 'start' }}>
      <IconButton data-back icon={ArrowLeft} label={t('company.viewer.back')} onClick={onBack} />
      <div className={`${layout.lines} ${layout.grow}`} style={{ gap: 8 }}>
        {title && <h1 className={`${layout.title} ${layout.wrap}`}>{title}</h1>}
        {children && <div className={`${layout.wrap} ${layout.soft}`}>{children}</div>}
      </div>
    </header>
  )
}
