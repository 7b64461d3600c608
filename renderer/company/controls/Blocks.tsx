/*
 * Supplies the building blocks that company pages share: headers, titled sections, notes, list
 * rows and the lines for loading and errors. They keep no state and draw only what they are given,
 * leaving out most parts that are empty. LoadState ties them to a query: it chooses between
 * Progress, ErrorLine with a retry button, and nothing.
 */
import type { ReactNode } from 'react'
import { Button } from '../../kit/Button.tsx'
import { BackIconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { Message } from '../../kit/Message.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { useTranslate } from '../../texts/language.tsx'
import styles from './Blocks.module.css'
import type { CompanyQuery } from './requests.ts'
import { companyErrorText } from './texts.ts'

interface PageHeaderProps {
  title?: ReactNode
  subtitle?: ReactNode
  /** For a page that was opened from another. */
  onBack?: () => void
  /** At the right end. */
  children?: ReactNode
}

/**
 * The back button appears only with onBack. The title takes its writing direction from its own
 * text, as a name may differ from the interface language.
 */
export function PageHeader({ title, subtitle, onBack, children }: PageHeaderProps) {
  const t = useTranslate()
  return (
    <header className={layout.row}>
      {onBack && <BackIconButton label={t('company.viewer.back')} onClick={onBack} />}
      <div className={`${layout.lines} ${layout.grow}`}>
        {title && (
          <h1 dir="auto" className={`${layout.title} ${layout.wrap}`}>
            {title}
          </h1>
        )}
        {subtitle && <div className={`${layout.wrap} ${layout.soft}`}>{subtitle}</div>}
      </div>
      <div className={layout.buttons}>{children}</div>
    </header>
  )
}

export function Section({
  title,
  aside,
  children,
}: {
  /**
   * Must be plain text, because it also names the section for screen readers.
   */
  title: string
  aside?: ReactNode
  children: ReactNode
}) {
  return (
    <section className={layout.stack} style={{ gap: 8 }} aria-label={title}>
      <div className={layout.wrap}>
        <h2 className={`${layout.heading} ${layout.grow}`}>{title}</h2>
        {aside}
      </div>
      {children}
    </section>
  )
}

export const Note = ({ children }: { children: ReactNode }) => <p className={layout.soft}>{children}</p>

/**
 * The status role lets screen readers announce the text without moving the focus.
 */
export function Progress({ children }: { children: string }) {
  return (
    <p role="status" className={`${layout.wrap} ${layout.soft}`}>
      <Spinner size={14} />
      {children}
    </p>
  )
}

/**
 * Null, undefined and an empty code draw nothing. A code that the dictionary doesn't know gets the
 * general "unavailable" text.
 */
export function ErrorLine({ code }: { code: string | null | undefined }) {
  const t = useTranslate()
  return code ? <Message kind="error">{companyErrorText(t, code)}</Message> : null
}

/** Why a query shows nothing yet; a reload of what is shown says nothing. */
export function LoadState({ query }: { query: Pick<CompanyQuery<unknown>, 'data' | 'error' | 'reload'> }) {
  const t = useTranslate()
  // The error is checked first: after a failed reload the old data is still there, and the failure
  // must be shown all the same.
  if (!query.error) return query.data === undefined ? <Progress>{t('company.admin.loading')}</Progress> : null
  return (
    <div className={layout.wrap}>
      <ErrorLine code={query.error} />
      <Button type="button" variant="secondary" size="sm" onClick={query.reload}>
        {t('company.manage.retry')}
      </Button>
    </div>
  )
}

export function Stat({ label, value }: { label: string; value: ReactNode }) {
  return (
    <div>
      <p className={layout.title}>{value}</p>
      <p className={layout.small}>{label}</p>
    </div>
  )
}

interface ListRowProps {
  lead?: ReactNode
  title: ReactNode
  /** At the right end. */
  aside?: ReactNode
  /**
   * Makes the whole row one button, so the title, aside and children must then hold no buttons or
   * links of their own.
   */
  onOpen?: () => void
  /** More lines under the title. */
  children?: ReactNode
}

export function ListRow({ lead, title, aside, onOpen, children }: ListRowProps) {
  // Built from spans because it may end up inside a button, where HTML allows no block elements.
  const content = (
    <>
      {lead}
      <span className={`${layout.lines} ${layout.grow}`} style={{ gap: 2 }}>
        <span className={`${layout.wrap} ${layout.strong}`}>{title}</span>
        {children}
      </span>
      {aside && <span className={layout.buttons}>{aside}</span>}
    </>
  )
  return onOpen ? (
    <button type="button" className={styles.listRow} onClick={onOpen}>
      {content}
    </button>
  ) : (
    <div className={styles.listRow}>{content}</div>
  )
}

/** A small line of a row. */
export const Facts = ({ children }: { children: ReactNode }) =>
  children ? <span className={layout.small}>{children}</span> : null
