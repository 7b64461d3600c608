import type { ReactNode } from 'react'
import { Button } from '../../kit/Button.tsx'
import { Message } from '../../kit/Message.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { useTranslate } from '../../texts/language.tsx'
import layout from './layout.module.css'
import type { CompanyQuery } from './requests.ts'
import { companyErrorText } from './texts.ts'

export function PageHeader({
  title,
  subtitle,
  children,
}: {
  title: string
  subtitle?: ReactNode
  children?: ReactNode
}) {
  return (
    <header className={layout.row}>
      <div className={layout.grow}>
        <h1 className={layout.title}>{title}</h1>
        {subtitle && <p className={layout.soft}>{subtitle}</p>}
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
  title: string
  aside?: ReactNode
  children: ReactNode
}) {
  return (
    <section className={layout.stack} style={{ gap: 8 }} aria-label={title}>
      <div className={layout.row}>
        <h2 className={`${layout.heading} ${layout.grow}`}>{title}</h2>
        {aside}
      </div>
      {children}
    </section>
  )
}

export const Note = ({ children }: { children: ReactNode }) => <p className={layout.soft}>{children}</p>

export function Progress({ children }: { children: string }) {
  return (
    <p role="status" className={`${layout.wrap} ${layout.soft}`}>
      <Spinner size={14} />
      {children}
    </p>
  )
}

export function ErrorLine({ code }: { code: string | null | undefined }) {
  const t = useTranslate()
  return code ? <Message kind="error">{companyErrorText(t, code)}</Message> : null
}

/** Why a query shows nothing yet; a reload of what is shown says nothing. */
export function LoadState({ query }: { query: Pick<CompanyQuery<unknown>, 'data' | 'error' | 'reload'> }) {
  const t = useTranslate()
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
  onOpen?: () => void
  /** More lines under the title. */
  children?: ReactNode
}

export function ListRow({ lead, title, aside, onOpen, children }: ListRowProps) {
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
    <button type="button" className={layout.listRow} onClick={onOpen}>
      {content}
    </button>
  ) : (
    <div className={layout.listRow}>{content}</div>
  )
}

/** A small line of a row. */
export const Facts = ({ children }: { children: ReactNode }) =>
  children ? <span className={layout.small}>{children}</span> : null
