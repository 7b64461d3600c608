import { Trash2 } from 'lucide-react'
import type { EntityNote, MemoryItem } from '../../../common/memory/records.ts'
import type { EmploymentEntry, EntityProject, RelatedEntity } from '../../../common/memory/views.ts'
import { Tag } from '../../kit/Chip.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeMemory } from '../client/query.ts'
import { OriginBadge } from '../display/Badges.tsx'
import { TextLink, useShortDate } from '../display/Links.tsx'
import layout from '../display/layout.module.css'
import { MemorySection, MutedNote } from '../display/Sections.tsx'
import { useValidityRangeText } from '../display/texts.ts'
import { sortEmployment } from './employment.ts'

type OpenEntity = (entityId: string) => void

const openProject = (id: string) => useMeetingStore.getState().openProject(id, 'person')

export function EmploymentHistory({
  employment,
  onOpenEntity,
}: {
  employment: EmploymentEntry[]
  onOpenEntity: OpenEntity
}) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const rangeText = useValidityRangeText()
  if (employment.length === 0) return null
  return (
    <MemorySection title={t('memory.person.workHistory')}>
      {sortEmployment(employment).map(job => (
        <div key={job.relationId} className={layout.wrap}>
          <TextLink className={layout.strong} onClick={() => onOpenEntity(job.orgId)}>
            {job.orgName}
          </TextLink>
          {job.role && <MutedNote>{job.role}</MutedNote>}
          {job.current && <Tag tone="accent">{t('memory.person.current')}</Tag>}
          <span className={layout.date}>{rangeText(job.validFrom, job.validTo, lang)}</span>
          <OriginBadge origin={job.origin} />
        </div>
      ))}
    </MemorySection>
  )
}

export function EntityProjects({ projects }: { projects: EntityProject[] }) {
  const t = useTranslate()
  const shortDate = useShortDate()
  if (projects.length === 0) return null
  return (
    <MemorySection title={t('memory.person.projects')}>
      {projects.map(({ id, name, role, status, lastActivityAt }) => (
        <div key={id} className={layout.wrap}>
          <TextLink className={layout.strong} onClick={() => openProject(id)}>
            {name}
          </TextLink>
          {role && <MutedNote>{role}</MutedNote>}
          {status && <Tag>{status}</Tag>}
          {lastActivityAt && (
            <span className={layout.date}>
              {t('memory.projects.lastActivity', { date: shortDate(lastActivityAt) })}
            </span>
          )}
        </div>
      ))}
    </MemorySection>
  )
}

export function RelatedEntities({
  related,
  onOpenEntity,
}: {
  related: RelatedEntity[]
  onOpenEntity: OpenEntity
}) {
  const t = useTranslate()
  if (related.length === 0) return null
  return (
    <MemorySection title={t('memory.person.related')}>
      {related.map(({ id, name, kind, reason }) => (
        <div key={id} className={layout.wrap}>
          <TextLink
            className={layout.strong}
            onClick={() => (kind === 'project' ? openProject : onOpenEntity)(id)}
          >
            {name}
          </TextLink>
          <MutedNote>{reason}</MutedNote>
        </div>
      ))}
    </MemorySection>
  )
}

export function EntityNotes({ notes, name }: { notes: EntityNote[]; name: string }) {
  const t = useTranslate()
  const shortDate = useShortDate()
  return (
    <MemorySection title={t('memory.person.notes')}>
      {notes.length === 0 && <MutedNote>{t('memory.person.notesEmpty', { name })}</MutedNote>}
      {notes.map(({ id, text, updatedAt }) => (
        <div key={id} className={layout.row}>
          <div className={layout.grow}>
            <p className={layout.verbatim}>{text}</p>
            <p className={layout.meta}>{shortDate(updatedAt)}</p>
          </div>
          <div className={layout.actions}>
            <IconButton
              icon={Trash2}
              variant="dangerSoft"
              label={t('memory.common.delete')}
              onClick={() => changeMemory(MemoryApi.deleteNote(id))}
            />
          </div>
        </div>
      ))}
    </MemorySection>
  )
}

export function ChangeHistory({ history }: { history: MemoryItem[] }) {
  const t = useTranslate()
  const shortDate = useShortDate()
  return (
    <MemorySection title={t('memory.person.history')}>
      {history.length === 0 && <MutedNote>{t('memory.person.historyEmpty')}</MutedNote>}
      {history.map(({ id, statement, updatedAt }) => (
        <div key={id} className={layout.row}>
          <p className={layout.struck}>{statement}</p>
          <span className={layout.date}>{shortDate(updatedAt)}</span>
        </div>
      ))}
    </MemorySection>
  )
}
