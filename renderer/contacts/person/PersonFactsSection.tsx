/*
 * Shows what is known about a contact as facts and profile fields, and lets the user change them.
 * Items from the memory are listed in place of the store's facts; without them, the store's facts
 * appear as editable pairs, with a link where the source meeting is known. Profile fields are
 * editable in both cases, and two empty pairs at the end add a fact or a field. Each PairForm gets
 * a function that turns its texts into vault operations.
 */
import { isJobAttribute } from '../../../common/identity/entities.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import layout from '../../kit/layout.module.css'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { TextLink } from '../../memory/display/Links.tsx'
import { MemorySection, SectionLabel } from '../../memory/display/Sections.tsx'
import { MemoryItemList } from '../../memory/lists/MemoryItemList.tsx'
import { openMeeting } from '../../store/navigation.ts'
import { useTranslate } from '../../texts/language.tsx'
import type { ContactInsights } from '../model/insights.ts'
import { sortBy } from '../model/text-order.ts'
import { PairForm } from './PairForm.tsx'
import styles from './PersonPage.module.css'

export function PersonFactsSection({
  insights: { entity, facts },
  items,
}: {
  insights: ContactInsights
  /** What the memory holds, which are the store's facts with more about them. */
  items?: MemoryItem[]
}) {
  const t = useTranslate()
  const fieldLabels = {
    name: t('person.detailName'),
    value: t('person.detailValue'),
    save: t('person.saveDetail'),
    remove: t('person.deleteDetail'),
  }
  const factLabels = {
    name: t('person.factName'),
    value: t('person.factValue'),
    save: t('person.saveFact'),
    remove: t('person.deleteFact'),
  }
  // Job attributes get no pair here. Sorting by key keeps a field in its place when its value is
  // edited.
  const fields = sortBy(
    Object.entries(entity.attributes).filter(([key]) => !isJobAttribute(key)),
    ([key]) => key,
  )
  const setField = (key: string, value: string): VaultOp[] => [
    { op: 'setAttribute', entity: entity.id, key, value },
  ]
  // Facts saved here, new or edited, carry a confidence of 1.
  const setFact = (predicate: string, object: string): VaultOp[] => [
    { op: 'setFact', subject: entity.id, predicate, object, confidence: 1 },
  ]

  // the card shows it, where it is edited
  const { role } = entity.attributes
  // Undefined without items, which isn't the same as an empty list: the first falls back to the
  // store's facts, the second doesn't. With the role Designer, a role item saying Designer is
  // dropped, while one saying Advisor stays.
  const learned = items?.filter(
    ({ kind, predicate, objectText }) =>
      kind !== 'commitment' && !(predicate === 'role' && objectText === role),
  )
  // Counted after the filter, so with no profile fields a section whose items are all commitments
  // counts as empty.
  const isEmpty = (learned ?? facts).length + fields.length === 0
  return (
    <MemorySection
      title={t(items ? 'memory.person.facts' : 'person.factsTitle')}
      help={t('person.factsHumanHelp')}
      empty={isEmpty && t(items ? 'memory.person.factsEmpty' : 'person.factsEmpty')}
    >
      {learned && learned.length > 0 && <MemoryItemList items={learned} />}
      {!items && facts.length > 0 && (
        <div className={styles.longList}>
          <VirtualList
            items={facts}
            itemKey={({ fact }) => fact.id}
            height={({ sourceMeeting }) => (sourceMeeting ? 58 : 40)}
            rowClassName={styles.fact}
          >
            {({ fact, sourceMeeting }) => {
              // Serves both the delete button and the save: a changed fact is deleted by id and
              // set anew within one edit, so the old wording doesn't stay beside the new one.
              const removal: VaultOp = { op: 'deleteFact', factId: fact.id }
              return (
                <>
                  <PairForm
                    labels={factLabels}
                    stored={{ name: fact.predicate, value: fact.object, removal }}
                    operations={(name, value) => [removal, ...setFact(name, value)]}
                  />
                  {sourceMeeting && (
                    <TextLink
                      className={layout.meta}
                      aria-label={t('person.openSourceMeeting')}
                      onClick={() => openMeeting(sourceMeeting.id)}
                    >
                      {t('person.factSource')} {sourceMeeting.title}
                    </TextLink>
                  )}
                </>
              )
            }}
          </VirtualList>
        </div>
      )}
      {fields.length > 0 && <SectionLabel>{t('person.profileFields')}</SectionLabel>}
      {fields.map(([key, value]) => {
        // A save needs it when the name changes: renaming city to town deletes city and sets town,
        // while a new value for city is a single setAttribute under the same key.
        const removal: VaultOp = { op: 'deleteAttribute', entity: entity.id, key }
        return (
          <PairForm
            key={key}
            labels={fieldLabels}
            stored={{ name: key, value: String(value), removal }}
            operations={(name, value) => [...(name === key ? [] : [removal]), ...setField(name, value)]}
          />
        )
      })}
      <details className={styles.additions}>
        <summary>{t('person.addFact')}</summary>
        <PairForm labels={factLabels} operations={setFact} />
        <PairForm labels={fieldLabels} operations={setField} />
      </details>
    </MemorySection>
  )
}
