/*
 * Lists contacts that may be the same as the open one and lets the user merge them into it or keep
 * them separate. A merge yields an undo token, which brings up a row for taking the merge back.
 * Both calls share one busy flag, so neither can be started from its button while the other runs.
 */
import { useState } from 'react'
import type { DuplicatePair } from '../../../common/memory/views.ts'
import { Button } from '../../kit/Button.tsx'
import { useBusy } from '../../kit/busy.ts'
import layout from '../../kit/layout.module.css'
import { useCardRole } from '../../store/card-role.ts'
import { useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeMemory } from '../client/query.ts'
import { TextLink } from '../display/Links.tsx'
import { MemorySection } from '../display/Sections.tsx'
import styles from './person.module.css'

export function DuplicateCandidates({
  entityId,
  candidates,
  onOpenEntity,
}: {
  entityId: string
  candidates: DuplicatePair[]
  onOpenEntity: (entityId: string) => void
}) {
  const t = useTranslate()
  // Held only in this component: keeping a pair separate hides its row here and sends nothing to
  // the backend.
  const [keptSeparate, setKeptSeparate] = useState<string[]>([])
  // There is room for one token, so a second merge replaces the first and only the latest can be
  // undone from here.
  const [undoToken, setUndoToken] = useState<string | null>(null)
  const [busy, run] = useBusy()
  const cardRole = useCardRole()
  const shown = candidates.filter(({ otherId }) => !keptSeparate.includes(otherId))
  // After the last candidate is merged the list may be empty, but the section has to stay while
  // its undo row is needed.
  if (shown.length === 0 && !undoToken) return null

  // The open entity survives and the other is folded into it. The result is returned because the
  // button wraps this call in `changeMemory`, which `undo` does for itself.
  const merge = async (fromId: string) => {
    const result = await run(MemoryApi.merge({ intoId: entityId, fromId }))
    if (result.success) setUndoToken(result.data.undoToken)
    return result
  }
  const undo = async (undoToken: string) => {
    // The token is dropped only on success, so that a failed undo can be tried again.
    if ((await run(changeMemory(MemoryApi.unmerge({ undoToken })))).success) setUndoToken(null)
  }
  return (
    <MemorySection title={t('memory.person.duplicates')}>
      {shown.map(({ otherId, otherName, otherRole, reasons }) => (
        <div key={otherId} className={layout.wrap}>
          <div className={styles.duplicate}>
            <TextLink className={layout.strong} onClick={() => onOpenEntity(otherId)}>
              {otherName}
            </TextLink>
            <p className={layout.meta}>
              {[otherRole || cardRole(otherId), ...reasons].filter(Boolean).join(' · ')}
            </p>
          </div>
          <Button
            type="button"
            variant="ghost"
            size="sm"
            onClick={() => setKeptSeparate([...keptSeparate, otherId])}
          >
            {t('memory.person.keepSeparate')}
          </Button>
          <Button
            type="button"
            variant="secondary"
            size="sm"
            className={styles.merge}
            disabled={busy}
            onClick={() => changeMemory(merge(otherId))}
          >
            <span className={layout.oneLine}>{t('memory.person.mergeInto', { name: otherName })}</span>
          </Button>
        </div>
      ))}
      {undoToken && (
        <div role="status" className={layout.wrap}>
          {t('memory.person.merged')}
          <Button
            type="button"
            variant="accentSoft"
            size="sm"
            disabled={busy}
            onClick={() => undo(undoToken)}
          >
            {t('memory.common.undo')}
          </Button>
        </div>
      )}
    </MemorySection>
  )
}
