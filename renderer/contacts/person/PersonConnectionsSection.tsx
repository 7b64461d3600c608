import { Check, Trash2 } from 'lucide-react'
import { useMemo, useState } from 'react'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { VaultRelationship, VaultStore } from '../../../common/identity/vault-store.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { Form } from '../../kit/Form.tsx'
import { inputClass, selectClass } from '../../kit/fields.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { TextLink } from '../../memory/display/Links.tsx'
import layout from '../../memory/display/layout.module.css'
import { MemorySection, MutedNote, SectionLabel } from '../../memory/display/Sections.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { shownTitle } from '../../texts/shown-title.ts'
import { EntityAvatar } from '../EntityAvatar.tsx'
import type { ContactInsights } from '../model/insights.ts'
import { sortBy } from '../model/text-order.ts'
import { canonicalEntities, statedRelationships } from '../model/vault-reading.ts'
import { saveVaultEdit } from '../vault-edit.ts'
import styles from './PersonPage.module.css'

interface PersonConnectionsSectionProps {
  store: VaultStore
  insights: ContactInsights
  onOpenEntity: (entityId: string) => void
  onOpenMeeting: (meetingId: string) => void
}

export function PersonConnectionsSection({
  store,
  insights: { entity, relatedPeople, timeline },
  onOpenEntity,
  onOpenMeeting,
}: PersonConnectionsSectionProps) {
  const t = useTranslate()
  const stated = Map.groupBy(
    statedRelationships(store).filter(({ fromId, toId }) => fromId === entity.id || toId === entity.id),
    ({ fromId, toId }) => (fromId === entity.id ? toId : fromId),
  )
  const attended = new Set(timeline.map(({ meeting }) => meeting.id))
  const sharedText = (count: number) =>
    count === 0
      ? 'person.connectionAddedByYou'
      : count === 1
        ? 'person.sharedMeetingOne'
        : 'person.sharedMeetingMany'
  return (
    <MemorySection title={t('person.localGraphTitle')} help={t('person.connectionsGroundingHelp')}>
      {relatedPeople.length === 0 ? (
        <MutedNote>{t('person.localGraphEmpty')}</MutedNote>
      ) : (
        <div className={styles.longList}>
          <VirtualList
            items={relatedPeople}
            itemKey={related => related.entity.id}
            height={() => 90}
            overscan={2}
            rowClassName={styles.connection}
          >
            {({ entity: other, sharedMeetings, sharedMeetingCount: count }) => (
              <>
                <EntityAvatar entity={other} />
                <div className={layout.list}>
                  <div>
                    <TextLink className={layout.strong} onClick={() => onOpenEntity(other.id)}>
                      {other.name}
                    </TextLink>
                    <MutedNote>
                      {t(sharedText(count), { leftName: entity.name, rightName: other.name, count })}
                    </MutedNote>
                  </div>
                  {count > 0 && (
                    <div className={styles.sharedMeetings}>
                      {sharedMeetings
                        .filter(({ meeting }) => attended.has(meeting.id))
                        .map(({ meeting }) => (
                          <Chip key={meeting.id} onClick={() => onOpenMeeting(meeting.id)}>
                            {shownTitle(meeting, t)}
                          </Chip>
                        ))}
                    </div>
                  )}
                  {stated.get(other.id)?.map(relationship => (
                    <ConnectionTypeEditor
                      key={relationship.id}
                      relationship={relationship}
                      name={other.name}
                    />
                  ))}
                </div>
              </>
            )}
          </VirtualList>
        </div>
      )}
      <SectionLabel>{t('person.addConnection')}</SectionLabel>
      <NewConnection store={store} fromId={entity.id} />
    </MemorySection>
  )
}

function ConnectionTypeEditor({
  relationship: { id, fromId, toId, type },
  name,
}: {
  relationship: VaultRelationship
  name: string
}) {
  const t = useTranslate()
  const [draft, setDraft] = useState<string | null>(null)
  const typed = draft ?? type
  const label = t('person.relationshipTo', { name })
  const removal: VaultOp = { op: 'deleteRelationship', relationshipId: id }
  const save = async () => {
    const addition: VaultOp = { op: 'addRelationship', from: fromId, to: toId, type: typed.trim() }
    if (await saveVaultEdit([removal, addition])) setDraft(null)
  }
  return (
    <Form className={layout.fields} onSubmit={save}>
      <span className={styles.connectionLabel}>{label}</span>
      <input
        className={inputClass}
        aria-label={label}
        value={typed}
        onChange={event => setDraft(event.target.value)}
      />
      <IconButton
        type="submit"
        icon={Check}
        label={t('person.saveConnection')}
        disabled={!typed.trim() || typed.trim() === type}
      />
      <IconButton
        icon={Trash2}
        label={t('person.deleteConnection')}
        onClick={() => saveVaultEdit([removal])}
      />
    </Form>
  )
}

function NewConnection({ store, fromId }: { store: VaultStore; fromId: string }) {
  const t = useTranslate()
  const [toId, setToId] = useState('')
  const [type, setType] = useState('')
  /** Thousands of options would slow down every opening of the page. */
  const [inUse, setInUse] = useState(false)
  const options = useMemo(() => {
    const people = inUse
      ? canonicalEntities(store).filter(({ id, kind }) => kind === 'person' && id !== fromId)
      : []
    return sortBy(people, ({ name }) => name).map(({ id, name }) => (
      <option key={id} value={id}>
        {name}
      </option>
    ))
  }, [store, fromId, inUse])
  const add = async () => {
    if (!(await saveVaultEdit([{ op: 'addRelationship', from: fromId, to: toId, type: type.trim() }]))) return
    setToId('')
    setType('')
  }
  return (
    <Form
      className={layout.fields}
      onSubmit={add}
      onFocus={() => setInUse(true)}
      onPointerEnter={() => setInUse(true)}
    >
      <select
        className={selectClass}
        aria-label={t('person.chooseRealPerson')}
        value={toId}
        onChange={event => setToId(event.target.value)}
      >
        <option value="">{t('person.chooseRealPerson')}</option>
        {options}
      </select>
      <input
        className={inputClass}
        aria-label={t('person.connectionTypePlaceholder')}
        placeholder={t('person.connectionTypePlaceholder')}
        value={type}
        onChange={event => setType(event.target.value)}
      />
      <Button variant="secondary" disabled={!toId || !type.trim()}>
        {t('common.add')}
      </Button>
    </Form>
  )
}
