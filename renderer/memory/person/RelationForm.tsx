/*
 * Adds or edits a relation of an entity, with its type, a label in the user's own words and a
 * role. The type and the two ends are derived from what is entered and whether there is a relation
 * to edit, and `save` puts them in the right direction before sending them. A label that is new is
 * stored afterwards, so that it can be suggested next time.
 */
import { useState } from 'react'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MemoryRelation, RelationType } from '../../../common/memory/records.ts'
import { Button } from '../../kit/Button.tsx'
import { useBusy } from '../../kit/busy.ts'
import { Combobox } from '../../kit/Combobox.tsx'
import { Form } from '../../kit/Form.tsx'
import { labelClass, selectClass } from '../../kit/fields.ts'
import { Labelled } from '../../kit/Labelled.tsx'
import layout from '../../kit/layout.module.css'
import { TextField } from '../../kit/TextField.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeMemory, useMemoryQuery } from '../client/query.ts'
import styles from './person.module.css'

/**
 * The select shows the types in this order.
 */
const offeredTypes: readonly RelationType[] = [
  'client_of',
  'partner_of',
  'friend_of',
  'colleague_of',
  'works_at',
  'reports_to',
  'member_of',
  'investor_in',
  'owner_of',
  'introduced_by',
  'family_of',
  'knows',
  'custom',
]

interface RelationFormProps {
  entityId: string
  /** Without one, the form adds a relation between the entity and the user. */
  relation?: MemoryRelation
  onClose: () => void
}

export function RelationForm({ entityId, relation, onClose }: RelationFormProps) {
  const t = useTranslate()
  const { data: labels = [] } = useMemoryQuery(['listLabels'], memory => memory.listLabels())
  // Stays undefined in a new form until the user picks a type, which lets the label decide: typing
  // "Mentor" gives `custom`, and clearing it again gives `client_of`. After a pick the label no
  // longer matters.
  const [chosenType, setType] = useState(relation?.type)
  const [typedLabel, setLabel] = useState(relation?.label ?? '')
  const [role, setRole] = useState(relation?.role ?? '')
  const [organisation, setOrganisation] = useState('')
  const [busy, run] = useBusy()
  const label = typedLabel.trim()
  // whoever only writes "Mentor" doesn't mean a client
  const type = chosenType ?? (label ? 'custom' : 'client_of')
  // One label can be stored under several types, so repeats are removed. The combobox narrows
  // these by the typed text, ignoring case, and leaves out an exact match.
  const ownLabels = [...new Set(labels.filter(each => !each.builtIn).map(each => each.label))]
  const isOrg = (id: string | undefined) => id?.startsWith('org:') ?? false
  /** Nobody works at a person. */
  const asksEmployer = type === 'works_at' && !isOrg(entityId) && !isOrg(relation?.toId)
  // A custom relation says nothing without its label, and a job between two people needs an
  // organisation typed in. Spaces alone count as empty.
  const canSave =
    !busy && (type !== 'custom' || label !== '') && (!asksEmployer || organisation.trim() !== '')

  const save = async () => {
    // The form and the combobox both call this on submit, where the disabled button doesn't stop
    // them.
    if (!canSave) return
    // Carried over unchanged, because the form has no fields for them and an edit would otherwise
    // lose them. For a new relation all four are undefined.
    const { id, contextId, validFrom, validTo } = relation ?? {}
    // a word of the user's own names what the contact is to them, a type what the relation starts from
    const ends =
      relation ??
      (type === 'custom' ? { fromId: SELF_ID, toId: entityId } : { fromId: entityId, toId: SELF_ID })
    // Employment has to run from the person to the organisation. A new `works_at` opened on
    // `org:x` starts as `org:x` to the user and is turned round. If the employer is typed in, the
    // later spread must override both ends: the entity works at a named organisation that has no
    // id yet. An edited relation otherwise keeps its ends, even when its type changes.
    const changed = {
      ...(type === 'works_at' && isOrg(ends.fromId)
        ? { fromId: ends.toId, toId: ends.fromId }
        : { fromId: ends.fromId, toId: ends.toId }),
      ...(asksEmployer && {
        fromId: entityId,
        toId: null,
        toName: organisation.trim(),
        toKind: 'org' as const,
      }),
      type,
      label: label || null,
      role: role.trim() || null,
      contextId,
      validFrom,
      validTo,
    }
    // On failure the form stays open with everything the user entered.
    if (!(await run(changeMemory(MemoryApi.setRelation({ id, relation: changed })))).success) return
    // Not awaited, so the form closes without waiting for it. It comes after the relation, so a
    // failed save leaves no stray label among the suggestions.
    if (label && !ownLabels.includes(label)) void MemoryApi.saveLabel({ type, label })
    onClose()
  }
  return (
    <Form className={styles.relationForm} onSubmit={save} onCancel={onClose}>
      <Labelled label={t('memory.relation.type')}>
        <select
          className={selectClass}
          value={type}
          onChange={event => setType(event.target.value as RelationType)}
        >
          {offeredTypes.map(each => (
            <option key={each} value={each}>
              {t(
                each === 'reports_to' || each === 'introduced_by'
                  ? `memory.relation.offered.${each}`
                  : `memory.relation.types.${each}`,
              )}
            </option>
          ))}
        </select>
      </Labelled>
      {asksEmployer && (
        <Labelled label={t('person.organizationLabel')}>
          <TextField value={organisation} onChange={setOrganisation} />
        </Labelled>
      )}
      <div>
        <span className={labelClass}>{t('memory.relation.label')}</span>
        <Combobox
          label={t('memory.relation.label')}
          placeholder={t('memory.relation.labelPlaceholder')}
          value={typedLabel}
          onChange={setLabel}
          options={ownLabels.filter(
            each => each !== label && each.toLowerCase().includes(label.toLowerCase()),
          )}
          optionKey={String}
          renderOption={String}
          onSelect={setLabel}
          onSubmit={save}
        />
      </div>
      <Labelled label={t('memory.relation.role')}>
        <TextField value={role} onChange={setRole} />
      </Labelled>
      <div className={layout.buttons}>
        <Button type="button" variant="ghost" size="sm" onClick={onClose}>
          {t('memory.common.cancel')}
        </Button>
        <Button size="sm" disabled={!canSave}>
          {t('memory.common.save')}
        </Button>
      </div>
    </Form>
  )
}
