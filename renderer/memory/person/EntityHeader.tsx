/*
 * Shows the head of an entity's page: its name with the current job, its aliases, its relations to
 * the user, a notice with a restore button when it is archived, and the summary. It keeps no state
 * of its own and renders what `detail` holds.
 */
import type { EntityDetail } from '../../../common/memory/views.ts'
import { Button } from '../../kit/Button.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeMemory } from '../client/query.ts'
import layout from '../display/layout.module.css'
import { MemorySection, MutedNote, SectionLabel } from '../display/Sections.tsx'
import { sortEmployment } from './employment.ts'
import styles from './person.module.css'
import { SelfRelationChips } from './Relations.tsx'

/**
 * The title comes from `detail.name`, while the separate `name` is used only in the text that
 * stands in for a missing summary.
 */
export function EntityHeader({ detail, name }: { detail: EntityDetail; name: string }) {
  const t = useTranslate()
  // Takes the first current job in the order of `sortEmployment`, so that order decides between
  // several. A job with a role reads as role and organisation, one without shows the organisation
  // alone, and with no current job there is no help text.
  const job = sortEmployment(detail.employment).find(({ current }) => current)
  return (
    <MemorySection
      title={detail.name}
      help={job && (job.role ? t('memory.person.roleAt', { role: job.role, org: job.orgName }) : job.orgName)}
    >
      {detail.aliases.length > 0 && (
        <MutedNote>
          {t('memory.person.aliases')}: {detail.aliases.join(', ')}
        </MutedNote>
      )}
      <SelfRelationChips relations={detail.relations} entityId={detail.id} />
      {detail.archived && (
        <div role="status" className={styles.archived}>
          {t('memory.person.archived')}
          <Button
            type="button"
            variant="secondary"
            size="sm"
            onClick={() => changeMemory(MemoryApi.restoreEntity(detail.id))}
          >
            {t('memory.person.restore')}
          </Button>
        </div>
      )}
      <div className={styles.summary}>
        <SectionLabel>{t('memory.person.summary')}</SectionLabel>
        {detail.summary ? (
          <p className={layout.prose}>{detail.summary}</p>
        ) : (
          <MutedNote>{t('memory.person.summaryPending', { name })}</MutedNote>
        )}
      </div>
    </MemorySection>
  )
}
