import type { CleanupScan } from '../../../bridge/vault.ts'
import type { MergeSuggestion } from '../../../common/identity/merge-candidates.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { Button } from '../../kit/Button.tsx'
import { Tag } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { ModalDialog } from '../../kit/ModalDialog.tsx'
import { NoticeLine } from '../../kit/NoticeLine.tsx'
import type { Notice } from '../../kit/notice.ts'
import { MemorySection, MutedNote, SectionLabel } from '../../memory/display/Sections.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { kindTitle } from '../contact-list.ts'
import styles from './CleanupDialog.module.css'
import { mergeReasons, pairNames } from './cleanup-rules.ts'
import type { Cleanup } from './use-cleanup.ts'

interface Props {
  cleanup: Cleanup
  store: VaultStore
}

/** Shows the page's notice too: behind the backdrop its Undo would be out of reach. */
export function CleanupDialog({ notice, ...props }: Props & { notice: Notice | null }) {
  const t = useTranslate()
  const { review, pendingPair, close } = props.cleanup
  if (!review) return null
  return (
    <ModalDialog
      open
      title={t('duplicates.reviewTitle')}
      description={t('vault.cleanupIntro')}
      closeLabel={t('dialog.closeLabel')}
      contentClassName={layout.stack}
      onClose={close}
    >
      {pendingPair ? (
        <MergeConfirmation {...props} pair={pendingPair} />
      ) : (
        <Findings {...props} review={review} />
      )}
      <NoticeLine notice={notice} />
    </ModalDialog>
  )
}

function Findings({
  cleanup,
  store,
  review: { removalCandidates, mergeSuggestions },
}: Props & { review: CleanupScan }) {
  const t = useTranslate()
  const { checkedIds, cleaning } = cleanup
  return (
    <>
      <div className={styles.findings}>
        <SectionLabel>{t('vault.removalCandidates')}</SectionLabel>
        <div>
          {removalCandidates.length === 0 && <MutedNote>{t('vault.noRemovalCandidates')}</MutedNote>}
          {removalCandidates.map(({ id, name, kind }) => (
            <label key={id} className={layout.checkRow}>
              <input
                type="checkbox"
                checked={checkedIds.includes(id)}
                onChange={event => cleanup.check(id, event.target.checked)}
              />
              <span className={layout.oneLine}>{name}</span>
              <span className={layout.date}>{kindTitle(kind, t)}</span>
            </label>
          ))}
        </div>
        <SectionLabel>{t('vault.mergeSuggestions')}</SectionLabel>
        {mergeSuggestions.length === 0 && <MutedNote>{t('vault.noMergeSuggestions')}</MutedNote>}
        {mergeSuggestions.map(pair => (
          <PairCard key={`${pair.intoId} ${pair.fromId}`} cleanup={cleanup} store={store} pair={pair} />
        ))}
      </div>
      <div className={layout.buttons}>
        <Button variant="ghost" onClick={cleanup.close}>
          {t('common.cancel')}
        </Button>
        <Button
          variant="danger"
          disabled={cleaning || checkedIds.length === 0}
          onClick={cleanup.removeChecked}
        >
          {cleaning ? t('vault.cleaning') : t('vault.cleanupConfirm', { n: checkedIds.length })}
        </Button>
      </div>
    </>
  )
}

function PairCard({ cleanup, store, pair }: Props & { pair: MergeSuggestion }) {
  const t = useTranslate()
  return (
    <MemorySection
      title={t('duplicates.pairQuestion', pairNames(pair, store))}
      help={t('duplicates.possibleMatch')}
    >
      {mergeReasons(pair, store, t).map(line => (
        <p key={line}>{line}</p>
      ))}
      <MutedNote>{t('duplicates.notDuplicateDescription')}</MutedNote>
      <div className={layout.buttons}>
        <Button variant="ghost" size="sm" onClick={() => cleanup.markNotDuplicate(pair)}>
          {t('duplicates.notDuplicate')}
        </Button>
        <Button variant="secondary" size="sm" onClick={() => cleanup.choosePair(pair)}>
          {t('duplicates.merge')}
        </Button>
      </div>
    </MemorySection>
  )
}

function MergeConfirmation({
  cleanup: { merging, merge, choosePair },
  store,
  pair,
}: Props & { pair: MergeSuggestion }) {
  const t = useTranslate()
  const names = pairNames(pair, store)
  return (
    <MemorySection title={t('duplicates.mergeTitle')}>
      <p>{t('duplicates.mergeDescription', names)}</p>
      <p>
        <Tag tone="accent">{t('duplicates.keepPerson', { name: names.intoName })}</Tag>
      </p>
      <div className={layout.buttons}>
        <Button variant="ghost" disabled={merging} onClick={() => choosePair(null)}>
          {t('common.cancel')}
        </Button>
        <Button disabled={merging} onClick={merge}>
          {t(merging ? 'duplicates.merging' : 'duplicates.merge')}
        </Button>
      </div>
    </MemorySection>
  )
}
