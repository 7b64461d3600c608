/*
 * Shows two text fields for a name and a value, either to change a stored pair or to add a new
 * one. The caller's operations function turns the trimmed texts into vault edits, and a stored
 * pair brings the edit that removes it. A successful save clears the typed texts, so the fields
 * fall back to what the caller passes in. Deleting offers an undo that calls operations with the
 * stored texts.
 */
import { Check, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { Button } from '../../kit/Button.tsx'
import { useBusy } from '../../kit/busy.ts'
import { Form } from '../../kit/Form.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { TextField } from '../../kit/TextField.tsx'
import { showUndoToast } from '../../kit/toast.ts'
import { useTranslate } from '../../texts/language.tsx'
import { saveVaultEdit } from '../change-vault.ts'

interface PairFormProps {
  labels: { name: string; value: string; save: string; remove: string }
  /** Absent for the row that adds a new pair. */
  stored?: { name: string; value: string; removal: VaultOp }
  /** Gets the trimmed texts. */
  operations: (name: string, value: string) => VaultOp[]
}

/** A name and its value, as profile fields and facts have them. What was typed stays until it is saved. */
export function PairForm({ labels, stored, operations }: PairFormProps) {
  const t = useTranslate()
  // Has a key for a field once it has been typed in. An emptied field is '' and not undefined, so
  // the stored text doesn't come back.
  const [typed, setTyped] = useState<{ name?: string; value?: string }>({})
  const [busy, run] = useBusy()
  // Later spreads win: stored city/Rome with a typed value of Oslo gives city/Oslo.
  const pair = { name: '', value: '', ...stored, ...typed }
  const [name, value] = [pair.name.trim(), pair.value.trim()]
  // Without a stored pair the name differs from undefined, so two non-blank texts are enough and
  // stored.value isn't read.
  const canSave = !busy && name && value && (name !== stored?.name || value !== stored.value)
  const save = async () => {
    if (await run(saveVaultEdit(operations(name, value)))) setTyped({})
  }
  // The parameters hide the typed name and value, so the undo brings back what was stored and not
  // a half-typed change.
  const remove = async ({ name, value, removal }: NonNullable<PairFormProps['stored']>) => {
    if (await run(saveVaultEdit([removal])))
      showUndoToast(t('memory.changed.deleted', { what: `${name}: ${value}` }), () =>
        saveVaultEdit(operations(name, value)),
      )
  }
  return (
    <Form className={layout.fields} onSubmit={save}>
      {(['name', 'value'] as const).map(field => (
        <TextField
          key={field}
          style={{ flexGrow: field === 'value' ? 2 : 1 }}
          label={labels[field]}
          value={pair[field]}
          onChange={text => setTyped({ ...typed, [field]: text })}
        />
      ))}
      {stored ? (
        <>
          <IconButton
            type="submit"
            icon={Check}
            variant={canSave ? 'accentSoft' : 'ghost'}
            label={labels.save}
            disabled={!canSave}
          />
          <IconButton icon={Trash2} label={labels.remove} onClick={() => remove(stored)} />
        </>
      ) : (
        <Button variant="secondary" style={{ minWidth: 64 }} disabled={!canSave}>
          {t('common.add')}
        </Button>
      )}
    </Form>
  )
}
