/*
 * Presents the clean-up of contacts in one modal dialog with two steps: the findings, and the
 * confirmation of a single merge. All state and actions live in the cleanup object passed in; the
 * components here only read it and call it. Choosing a pair sets pendingPair, which swaps the
 * findings for the confirmation, and clearing it leads back. Removals work differently: they are
 * ticked in the list and carried out together from the findings.
 */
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
import { mergeReasons, pairNames, textsFor } from './cleanup-rules.ts'
import type { Cleanup } from './use-cleanup.ts'

interface Props {
  cleanup: Cleanup
  store: VaultStore
}

/** Shows the page's notice too: behind the backdrop its Undo would be out of reach. */
export function CleanupDialog({ notice, ...props }: Props & { notice: Notice | null }) {
  const t = useTranslate()
  // The value of shown decides both whether the dialog is open and which findings it lists:
  // duplicates alone, or removals as well.
  const { shown, pendingPair, close } = props.cleanup
  if (!shown) return null
  return (
    <ModalDialog
      open
      title={t('duplicates.reviewTitle')}
      description={shown === 'cleanup' ? t('vault.cleanupIntro') : undefined}
      closeLabel={t('dialog.closeLabel')}
      onClose={close}
    >
      {pendingPair ? <MergeConfirmation {...props} pair={pendingPair} /> : <Findings {...props} />}
      <NoticeLine notice={notice} />
    </ModalDialog>
  )
}

function Findings({ cleanup, store }: Props) {
  const t = useTranslate()
  const { shown, duplicates } = cleanup
  // One contact can occur in several pairs, so the key needs both ids.
  const pairs = duplicates?.map(pair => (
    <PairCard key={`${pair.intoId} ${pair.fromId}`} cleanup={cleanup} store={store} pair={pair} />
  ))
  // Only an empty list says that there is nothing to merge. While duplicates is undefined, neither
  // this note nor a card appears.
  const none = duplicates?.length === 0 && <MutedNote>{t('vault.noMergeSuggestions')}</MutedNote>
  // Each pair is settled on its own card, so this view needs no button row for a joint action.
  if (shown === 'duplicates')
    return (
      <div className={styles.findings}>
        {none}
        {pairs}
      </div>
    )
  return (
    <>
      <div className={styles.findings}>
        <SectionLabel>{t('vault.removalCandidates')}</SectionLabel>
        <Removals cleanup={cleanup} />
        <SectionLabel>{t('vault.mergeSuggestions')}</SectionLabel>
        {none}
        {pairs}
      </div>
      <div className={layout.buttons}>
        <Button variant="ghost" onClick={cleanup.close}>
          {t('common.cancel')}
        </Button>
        <Button
          variant="danger"
          disabled={cleanup.cleaning || cleanup.checkedIds.length === 0}
          onClick={cleanup.removeChecked}
        >
          {cleanup.cleaning
            ? t('vault.cleaning')
            : t('vault.cleanupConfirm', { n: cleanup.checkedIds.length })}
        </Button>
      </div>
    </>
  )
}

/**
 * The ticks are held in checkedIds, not in the inputs, so the button in Findings can count them
 * and stays disabled at zero.
 */
function Removals({ cleanup: { removals, checkedIds, check } }: Pick<Props, 'cleanup'>) {
  const t = useTranslate()
  return (
    <div>
      {removals.length === 0 && <MutedNote>{t('vault.noRemovalCandidates')}</MutedNote>}
      {removals.map(({ id, name, kind }) => (
        <label key={id} className={layout.checkRow}>
          <input
            type="checkbox"
            checked={checkedIds.includes(id)}
            onChange={event => check(id, event.target.checked)}
          />
          <span className={layout.oneLine}>{name}</span>
          <span className={layout.date}>{kindTitle(kind, t)}</span>
        </label>
      ))}
    </div>
  )
}

/**
 * Puts one suggested pair to the user, with the reasons for it. Marking it as no duplicate acts at
 * once, while the merge button only chooses the pair and leaves the merge to the confirmation. The
 * reasons serve as keys, so two equal lines for one pair would clash.
 */
function PairCard({ cleanup, store, pair }: Props & { pair: MergeSuggestion }) {
  const t = useTranslate()
  return (
    <MemorySection
      title={t(`${textsFor(pair)}.pairQuestion`, pairNames(pair, store, t))}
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
          {t(`${textsFor(pair)}.merge`)}
        </Button>
      </div>
    </MemorySection>
  )
}

/**
 * Asks once more before two contacts become one, and names the one that is kept. Both buttons are
 * disabled while merging, so the merge cannot be started twice or left through Cancel halfway.
 * Cancel passes null to choosePair, which returns to the findings without closing the dialog.
 */
function MergeConfirmation({
  cleanup: { merging, merge, choosePair },
  store,
  pair,
}: Props & { pair: MergeSuggestion }) {
  const t = useTranslate()
  // The pair is used here for texts only; merge is not told which pair to take and relies on the
  // choice held in cleanup.
  const names = pairNames(pair, store, t)
  return (
    <MemorySection title={t(`${textsFor(pair)}.mergeTitle`)}>
      <p>{t('duplicates.mergeDescription', names)}</p>
      <p>
        <Tag tone="accent">{t('duplicates.keepPerson', { name: names.intoName })}</Tag>
      </p>
      <div className={layout.buttons}>
        <Button variant="ghost" disabled={merging} onClick={() => choosePair(null)}>
          {t('common.cancel')}
        </Button>
        <Button disabled={merging} onClick={merge}>
          {t(merging ? 'duplicates.merging' : `${textsFor(pair)}.merge`)}
        </Button>
      </div>
    </MemorySection>
  )
}
