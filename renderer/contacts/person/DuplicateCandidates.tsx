/*
 * Lists contacts that may be the same as the one on show and lets the user settle each pair, by
 * keeping the two apart or by merging the other into this one. Keeping them apart is a vault edit
 * with its own undo toast, while a merge goes through the memory API and changeUndoably. Both
 * share one busy flag, so while one is being saved the buttons of all rows are disabled.
 */
import type { DuplicatePair } from '../../../common/memory/views.ts'
import { Button } from '../../kit/Button.tsx'
import { useBusy } from '../../kit/busy.ts'
import layout from '../../kit/layout.module.css'
import { showUndoToast } from '../../kit/toast.ts'
import { MemoryApi } from '../../memory/client/api.ts'
import { changeUndoably } from '../../memory/client/query.ts'
import { TextLink } from '../../memory/display/Links.tsx'
import { MemorySection } from '../../memory/display/Sections.tsx'
import styles from '../../memory/person/person.module.css'
import { openEntity } from '../../store/navigation.ts'
import { useTranslate } from '../../texts/language.tsx'
import { saveVaultEdit } from '../change-vault.ts'

export function DuplicateCandidates({
  entityId,
  candidates,
}: {
  entityId: string
  candidates: DuplicatePair[]
}) {
  const t = useTranslate()
  const [busy, run] = useBusy()
  // Has to stay below the hooks: React needs the same hooks on every render, also when the last
  // candidate goes away.
  if (candidates.length === 0) return null

  const keepSeparate = async ({ otherId, otherName }: DuplicatePair) => {
    // The mark and its undo share this object, so the undo names the same two ids in the same
    // roles.
    const pair = { entity: entityId, other: otherId }
    // The toast waits for a truthy result, since after a failed edit there would be nothing to
    // undo.
    if (await run(saveVaultEdit([{ op: 'markNotSameAs', ...pair }])))
      showUndoToast(t('memory.changed.keptSeparate', { name: otherName }), () =>
        saveVaultEdit([{ op: 'unmarkNotSameAs', ...pair }]),
      )
  }

  return (
    <MemorySection title={t('memory.person.duplicates')}>
      {candidates.map(candidate => {
        const { otherId, otherName, otherRole, reasons } = candidate
        return (
          <div key={otherId} className={layout.wrap}>
            <div className={styles.duplicate}>
              <TextLink className={layout.strong} onClick={() => openEntity(otherId)}>
                {otherName}
              </TextLink>
              <p className={layout.meta}>{[otherRole, ...reasons].filter(Boolean).join(' · ')}</p>
            </div>
            <Button variant="ghost" size="sm" disabled={busy} onClick={() => keepSeparate(candidate)}>
              {t('memory.person.keepSeparate')}
            </Button>
            <Button
              variant="secondary"
              size="sm"
              className={styles.merge}
              disabled={busy}
              onClick={() =>
                run(
                  changeUndoably(
                    MemoryApi.merge({ intoId: entityId, fromId: otherId }),
                    t('memory.changed.merged', { name: otherName }),
                  ),
                )
              }
            >
              <span className={layout.oneLine}>{t('memory.person.mergeInto', { name: otherName })}</span>
            </Button>
          </div>
        )
      })}
    </MemorySection>
  )
}
