/*
 * Shows who a contact is, with portrait, name, role, organization, other names and statistics, and
 * swaps the card for a form while the user edits. Both views read role and organization through
 * identityFields, so they agree. The form keeps what was typed apart from the store, and on saving
 * identityOperations works out the vault operations from the merged fields. It closes after a
 * successful save, when there is nothing to change, or on cancel.
 */
import { Pencil } from 'lucide-react'
import { type ChangeEvent, useState } from 'react'
import { SELF_WORDS } from '../../../common/identity/entities.ts'
import { SELF_ID, type VaultEntity, type VaultStore } from '../../../common/identity/vault-store.ts'
import type { EntityDetail } from '../../../common/memory/views.ts'
import { Button } from '../../kit/Button.tsx'
import { useFocusBack } from '../../kit/behaviour/focus-back.ts'
import { useBusy } from '../../kit/busy.ts'
import { Tag } from '../../kit/Chip.tsx'
import { Form } from '../../kit/Form.tsx'
import { inputClass, textareaClass } from '../../kit/fields.ts'
import { Labelled } from '../../kit/Labelled.tsx'
import layout from '../../kit/layout.module.css'
import { Message } from '../../kit/Message.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { MutedNote, SectionLabel } from '../../memory/display/Sections.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { saveVaultEdit } from '../change-vault.ts'
import { EntityAvatar, kindTexts } from '../EntityAvatar.tsx'
import type { ContactInsights } from '../model/insights.ts'
import { type IdentityFields, identityFields, identityOperations } from './identity-edit.ts'
import styles from './PersonPage.module.css'
import { PersonStats } from './PersonStats.tsx'

interface IdentityProps {
  store: VaultStore
  entity: VaultEntity
}

interface PersonIdentityCardProps {
  store: VaultStore
  insights: ContactInsights
  detail: EntityDetail | null
}

export function PersonIdentityCard({ store, insights, detail }: PersonIdentityCardProps) {
  const { entity } = insights
  const t = useTranslate()
  const [editing, setEditing] = useState(false)
  const focusBack = useFocusBack()
  const { role, org } = identityFields(store, entity)
  // Compared exactly, letter case included: for Ana with the aliases Ana and Annie, Annie is left.
  // SELF_WORDS are dropped for any contact, not just the user's own.
  const otherNames = entity.aliases.filter(alias => ![entity.name, ...SELF_WORDS].includes(alias))
  if (editing) {
    // The form and the card are both a div in the same place, so the key makes React mount a new
    // element instead of reusing the old one.
    return (
      <div key="form" ref={focusBack.field} className={`${layout.stack} ${styles.identity}`}>
        <IdentityForm store={store} entity={entity} onClose={() => setEditing(false)} />
      </div>
    )
  }
  return (
    <div className={`${layout.stack} ${styles.identity}`}>
      <EntityAvatar entity={entity} className={styles.portrait} />
      <div>
        <h1>
          <bdi>{entity.name}</bdi>
        </h1>
        {(role || org) && <p className={styles.role}>{[role, org].filter(Boolean).join(' · ')}</p>}
      </div>
      <div className={layout.wrap}>
        {entity.id === SELF_ID && <Tag tone="accent">{t('vault.you')}</Tag>}
        <Tag>{t(kindTexts[entity.kind])}</Tag>
      </div>
      {otherNames.length > 0 && (
        <div className={layout.list}>
          <SectionLabel>{t('person.aliases')}</SectionLabel>
          <div className={layout.wrap}>
            {otherNames.map(alias => (
              <Tag key={alias}>{alias}</Tag>
            ))}
          </div>
        </div>
      )}
      {entity.id !== SELF_ID && insights.meetingCount > 0 && <PersonStats insights={insights} />}
      {/* what the identity store holds of a hidden contact isn't known here until it is restored */}
      {!detail?.archived && (
        <Button
          ref={focusBack.text}
          type="button"
          variant="secondary"
          size="sm"
          className={styles.edit}
          onClick={() => setEditing(true)}
        >
          <Pencil size={14} aria-hidden />
          {t('person.edit')}
        </Button>
      )}
    </div>
  )
}

/**
 * The order here is the order in the form. The const assertion keeps the field names as literal
 * types, which bind needs.
 */
const lineFields = [
  ['name', 'person.nameLabel'],
  ['role', 'person.roleLabel'],
  ['org', 'person.organizationLabel'],
] as const

/**
 * Edits the identity as plain texts and saves them as one vault edit. The save button needs a name
 * that isn't blank and no save in progress.
 */
function IdentityForm({ store, entity, onClose }: IdentityProps & { onClose: () => void }) {
  const t = useTranslate()
  /** Only what the user typed: the other fields follow the store, which background work changes too. */
  const [typed, setTyped] = useState<Partial<IdentityFields>>({})
  const [failed, setFailed] = useState(false)
  const [saving, run] = useBusy()
  // Typed texts win over the store. If the user has typed a role and the organization changes
  // meanwhile, the form shows the typed role with the new organization.
  const fields = { ...identityFields(store, entity), ...typed }
  // Ties an input or a textarea to one field, hence the two element types of the event. From the
  // first change on, the typed text covers the stored one, even when it is emptied.
  const bind = (field: keyof IdentityFields) => ({
    value: fields[field],
    onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      setTyped({ ...typed, [field]: event.target.value }),
  })
  const save = async () => {
    const operations = identityOperations(store, entity, fields)
    // No operations means nothing to save, so the form closes without an edit. A failed edit
    // leaves it open with the typed texts and an error.
    if (operations.length === 0 || (await run(saveVaultEdit(operations)))) onClose()
    else setFailed(true)
  }
  return (
    <Form className={layout.stack} onSubmit={save} onCancel={onClose}>
      {lineFields.map(([field, label]) => (
        <Labelled key={field} label={t(label)}>
          {/* biome-ignore lint/a11y/noAutofocus: the user has just asked for it */}
          <input autoFocus={field === 'name'} className={inputClass} dir="auto" {...bind(field)} />
        </Labelled>
      ))}
      <Labelled label={t('person.aliases')}>
        <textarea className={textareaClass} {...bind('aliases')} />
      </Labelled>
      <MutedNote>{t('person.aliasesHelp')}</MutedNote>
      {failed && <Message kind="error">{t('chat.somethingWrong')}</Message>}
      <div className={layout.buttons}>
        <Button type="button" variant="ghost" size="sm" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button size="sm" disabled={saving || !fields.name.trim()}>
          {saving && <Spinner />}
          {t('person.saveIdentity')}
        </Button>
      </div>
    </Form>
  )
}
