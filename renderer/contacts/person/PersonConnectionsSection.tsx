/*
 * Shows the people connected with a contact and the meetings they share, and lets the user add,
 * retype or delete stated relationships. The people come from the insights; relationships from the
 * vault store are grouped by the person at the other end, so that a row finds its own editors by
 * id. When a memory detail is given, the rows have no editors, and related entries that the
 * insights lack are listed below with their reason. Changes go through saveVaultEdit, and the
 * forms keep the typed text until an edit succeeds.
 */
import { Check, Trash2 } from 'lucide-react'
import { useMemo, useState } from 'react'
import { firstAttribute } from '../../../common/identity/entities.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { VaultRelationship, VaultStore } from '../../../common/identity/vault-store.ts'
import type { EntityDetail } from '../../../common/memory/views.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { Form } from '../../kit/Form.tsx'
import { selectClass } from '../../kit/fields.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { TextField } from '../../kit/TextField.tsx'
import { showUndoToast } from '../../kit/toast.ts'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { TextLink } from '../../memory/display/Links.tsx'
import { MutedNote, SectionLabel } from '../../memory/display/Sections.tsx'
import { openEntity, openMeeting } from '../../store/navigation.ts'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { formatRelativeDay } from '../../texts/relative-day.ts'
import { shownTitle } from '../../texts/shown-title.ts'
import { saveVaultEdit } from '../change-vault.ts'
import { EntityAvatar } from '../EntityAvatar.tsx'
import type { ContactInsights } from '../model/insights.ts'
import { sortBy } from '../model/text-order.ts'
import { canonicalEntities, statedRelationships } from '../model/vault-reading.ts'
import styles from './PersonPage.module.css'

interface PersonConnectionsSectionProps {
  store: VaultStore
  insights: ContactInsights
  /** Its relationships have a section of their own, where they are edited. */
  detail: EntityDetail | null
}

export function PersonConnectionsSection({
  store,
  insights: { entity, relatedPeople, timeline },
  detail,
}: PersonConnectionsSectionProps) {
  const t = useTranslate()
  const { lang } = useLanguage()
  // A relationship counts whichever end the contact stands at, and its key is the other end: for
  // contact A, both A to B and B to A are found under B. With a detail the map stays empty.
  const stated = Map.groupBy(
    (detail ? [] : statedRelationships(store)).filter(
      ({ fromId, toId }) => fromId === entity.id || toId === entity.id,
    ),
    ({ fromId, toId }) => (fromId === entity.id ? toId : fromId),
  )
  // Leaves out whoever has a row above, so the two lists don't overlap. Without a detail it is
  // empty.
  const alsoRelated =
    detail?.related.filter(({ id }) => !relatedPeople.some(each => each.entity.id === id)) ?? []
  // Limits the chips to meetings in the contact's own timeline. The sentence above them uses
  // sharedMeetingCount, which this filter doesn't touch.
  const attended = new Set(timeline.map(({ meeting }) => meeting.id))
  // Gives a text key, not the text. A count of 0 is worded as a connection the user added, 1 has a
  // singular text, and 2 or more share the plural one.
  const sharedText = (count: number) =>
    count === 0
      ? 'person.connectionAddedByYou'
      : count === 1
        ? 'person.sharedMeetingOne'
        : 'person.sharedMeetingMany'
  return (
    <>
      <MutedNote>
        {t(relatedPeople.length > 0 ? 'person.connectionsGroundingHelp' : 'person.localGraphEmpty')}
      </MutedNote>
      {relatedPeople.length > 0 && (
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
                    <TextLink className={layout.strong} onClick={() => openEntity(other.id)}>
                      {other.name}
                    </TextLink>
                    <MutedNote>
                      {t(sharedText(count), { leftName: entity.name, rightName: other.name, count })}
                    </MutedNote>
                  </div>
                  {count > 0 && (
                    <div className={`${layout.chips} ${styles.sharedMeetings}`}>
                      {sharedMeetings
                        .filter(({ meeting }) => attended.has(meeting.id))
                        .map(({ meeting }) => (
                          <Chip key={meeting.id} onClick={() => openMeeting(meeting.id)}>
                            {shownTitle(meeting.title)} · {formatRelativeDay(meeting.date, lang, t)}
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
      {alsoRelated.map(({ id, name, reason }) => (
        <div key={id} className={layout.wrap}>
          <TextLink className={layout.strong} onClick={() => openEntity(id)}>
            {name}
          </TextLink>
          <MutedNote>{reason}</MutedNote>
        </div>
      ))}
      <SectionLabel>{t('person.addConnection')}</SectionLabel>
      <NewConnection store={store} fromId={entity.id} />
    </>
  )
}

/**
 * Edits the type of one stored relationship. A change is saved as a deletion and an addition in
 * one edit, with both ends kept in their order, so the direction survives.
 */
function ConnectionTypeEditor({
  relationship: { id, fromId, toId, type: storedType },
  name,
}: {
  relationship: VaultRelationship
  name: string
}) {
  const t = useTranslate()
  // Null means untouched, and the field then follows the store. An emptied field is '' and must
  // not fall back to the stored type, hence ?? below.
  const [draft, setDraft] = useState<string | null>(null)
  // works_with is shown as 'works with', and the save button compares with this form, so typing
  // exactly that leaves it disabled.
  const type = storedType.replaceAll('_', ' ')
  const typed = draft ?? type
  const label = t('person.relationshipTo', { name })
  const removal: VaultOp = { op: 'deleteRelationship', relationshipId: id }
  const save = async () => {
    const addition: VaultOp = { op: 'addRelationship', from: fromId, to: toId, type: typed.trim() }
    // Both operations go in one call, deletion first. A failed save keeps the draft for another
    // try.
    if (await saveVaultEdit([removal, addition])) setDraft(null)
  }
  const remove = async () => {
    // Built from the stored type and not from the shown one, so that undoing the deletion of
    // works_with brings back the underscore.
    const restoration: VaultOp = { op: 'addRelationship', from: fromId, to: toId, type: storedType }
    if (await saveVaultEdit([removal]))
      showUndoToast(t('memory.changed.deleted', { what: `${label}: ${type}` }), () =>
        saveVaultEdit([restoration]),
      )
  }
  return (
    <Form className={layout.fields} onSubmit={save}>
      <span className={styles.connectionLabel}>{label}</span>
      <TextField label={label} value={typed} onChange={setDraft} />
      <IconButton
        type="submit"
        icon={Check}
        label={t('person.saveConnection')}
        disabled={!typed.trim() || typed.trim() === type}
      />
      <IconButton icon={Trash2} label={t('person.deleteConnection')} onClick={remove} />
    </Form>
  )
}

/**
 * Adds a relationship that runs from this contact to the chosen person.
 */
function NewConnection({ store, fromId }: { store: VaultStore; fromId: string }) {
  const t = useTranslate()
  // The empty string stands for nobody chosen. It is the value of the first option, and it keeps
  // the add button disabled.
  const [toId, setToId] = useState('')
  const [type, setType] = useState('')
  /** Thousands of options would slow down every opening of the page. */
  const [inUse, setInUse] = useState(false)
  // Filled on the first focus or pointer entry, before the user opens the list. inUse isn't set
  // back, so afterwards the options are rebuilt when the store or the contact changes.
  const options = useMemo(() => {
    // Leaves out the contact, who can't be connected to themselves here, and entities that aren't
    // people.
    const people = inUse
      ? canonicalEntities(store).filter(({ id, kind }) => kind === 'person' && id !== fromId)
      : []
    return sortBy(people, ({ name }) => name).map(person => (
      <option key={person.id} value={person.id}>
        {/* two people may have one name */}
        {[person.name, firstAttribute(person, 'role', 'title')].filter(Boolean).join(' · ')}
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
      <TextField label={t('person.connectionTypePlaceholder')} value={type} onChange={setType} />
      <Button variant="secondary" disabled={!toId || !type.trim()}>
        {t('common.add')}
      </Button>
    </Form>
  )
}
