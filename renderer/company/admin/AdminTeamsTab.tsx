/*
 * Lists the company's teams and lets an admin create, rename and delete them. One action hook
 * serves all three changes, so the create form and the dialogs share a single busy flag and a
 * single error. Which dialog is open, and for which team, is one piece of state, and the error is
 * drawn inside that dialog or, when none is open, on the tab. Creating and renaming go through the
 * same small form, which keeps its button disabled for a blank name.
 */
import { type RefObject, useRef, useState } from 'react'
import type { CompanyTeam } from '../../../common/company/directory.ts'
import { Button } from '../../kit/Button.tsx'
import { ConfirmDialog } from '../../kit/ConfirmDialog.tsx'
import { Form } from '../../kit/Form.tsx'
import { inputClass } from '../../kit/fields.ts'
import layout from '../../kit/layout.module.css'
import { ModalDialog } from '../../kit/ModalDialog.tsx'
import { ErrorLine, Facts, ListRow, LoadState, Note } from '../controls/Blocks.tsx'
import { useCompanyAction, useTeams } from '../controls/requests.ts'
import { useCompanyTexts } from '../controls/texts.ts'
import { AdminTable } from './AdminTable.tsx'

/**
 * Without canAdmin the create form and the row buttons are left out. Those buttons are what opens
 * the dialogs, so the tab is then a plain list.
 */
export function AdminTeamsTab({ canAdmin }: { canAdmin: boolean }) {
  const { t, org, counted } = useCompanyTexts()
  const teams = useTeams()
  const { busy, error, setError, run } = useCompanyAction()
  // Emptied in the second callback handed to run, not in onSubmit itself, so the typed name is
  // still in the field while the request is under way.
  const [newName, setNewName] = useState('')
  // Holds the team as it was when its button was pressed, so the dialog keeps naming and targeting
  // that team even if the list behind it changes.
  const [dialog, setDialog] = useState<{ kind: 'rename' | 'delete'; team: CompanyTeam } | null>(null)
  const show = (next: typeof dialog) => {
    // Opening and closing both pass through here. If the shared error were not emptied, a failed
    // rename would show again on the tab after closing, or in the next dialog.
    setError(undefined)
    setDialog(next)
  }
  const close = () => show(null)
  return (
    <>
      <Note>{t('company.manage.teams.intro')}</Note>
      {canAdmin && (
        <NameForm
          value={newName}
          onChange={setNewName}
          label={t('company.manage.teams.newPlaceholder')}
          submitLabel={t('company.manage.teams.create')}
          disabled={busy}
          onSubmit={() =>
            run(
              company => company.createTeam(newName),
              () => setNewName(''),
            )
          }
        />
      )}
      {!dialog && <ErrorLine code={error} />}
      <LoadState query={teams} />
      <AdminTable
        label={t('company.manage.tabs.teams')}
        rows={teams.data}
        rowKey={({ id }) => id}
        empty={t('company.manage.teams.empty')}
      >
        {team => (
          <ListRow
            title={team.name}
            aside={
              canAdmin && (
                <>
                  <Button variant="ghost" size="sm" onClick={() => show({ kind: 'rename', team })}>
                    {t('company.manage.teams.rename')}
                  </Button>
                  <Button variant="dangerSoft" size="sm" onClick={() => show({ kind: 'delete', team })}>
                    {t('company.manage.teams.delete')}
                  </Button>
                </>
              )
            }
          >
            <Facts>
              {counted(team.member_count, 'company.manage.teams.membersOne', 'company.manage.teams.members')}
            </Facts>
          </ListRow>
        )}
      </AdminTable>
      <Facts>{t('company.manage.teams.assignHint')}</Facts>
      {dialog?.kind === 'rename' && (
        <RenameTeamDialog
          team={dialog.team}
          busy={busy}
          error={error}
          onClose={close}
          onSave={name => run(company => company.renameTeam(dialog.team.id, name), close)}
        />
      )}
      {dialog?.kind === 'delete' && (
        <ConfirmDialog
          title={t('company.manage.teams.delete')}
          body={t('company.manage.teams.deleteConfirm', { name: dialog.team.name, org })}
          confirmLabel={t('company.manage.teams.deleteYes')}
          busy={busy}
          onConfirm={() => run(company => company.deleteTeam(dialog.team.id), close)}
          onClose={close}
        >
          <ErrorLine code={error} />
        </ConfirmDialog>
      )}
    </>
  )
}

interface RenameTeamDialogProps {
  team: CompanyTeam
  busy: boolean
  error: string | undefined
  onClose: () => void
  onSave: (name: string) => void
}

function RenameTeamDialog({ team, busy, error, onClose, onSave }: RenameTeamDialogProps) {
  const { t } = useCompanyTexts()
  // Read from the team once, when the dialog mounts. The tab unmounts the dialog on closing, so a
  // half-typed name is dropped and the next opening starts from the team's name again.
  const [name, setName] = useState(team.name)
  const title = t('company.manage.teams.rename')
  // Handed through NameForm to its input, so that the dialog can focus the field on opening.
  const field = useRef<HTMLInputElement>(null)
  // Saving is off while the trimmed text equals the present name: for a team called Sales, typing
  // a space after it keeps the button disabled. The trimming serves the comparison only, and
  // onSave gets the text as typed.
  return (
    <ModalDialog
      open
      title={title}
      closeLabel={t('company.manage.cancel')}
      initialFocusRef={field}
      onClose={onClose}
    >
      <NameForm
        inputRef={field}
        value={name}
        onChange={setName}
        label={title}
        submitLabel={t('company.manage.save')}
        disabled={busy || name.trim() === team.name}
        onSubmit={() => onSave(name)}
      />
      <ErrorLine code={error} />
    </ModalDialog>
  )
}

interface NameFormProps {
  inputRef?: RefObject<HTMLInputElement | null>
  value: string
  label: string
  submitLabel: string
  /**
   * The caller's own reasons, such as a running request. A blank value disables the button
   * whatever is passed here.
   */
  disabled: boolean
  onChange: (value: string) => void
  onSubmit: () => void
}

function NameForm({ inputRef, value, label, submitLabel, disabled, onChange, onSubmit }: NameFormProps) {
  // No visible label is drawn, so the label text serves both as the placeholder and as the name
  // that assistive technology reads. The button has no click handler: submitting goes through the
  // form.
  return (
    <Form className={layout.fields} onSubmit={onSubmit}>
      <input
        ref={inputRef}
        className={inputClass}
        placeholder={label}
        aria-label={label}
        value={value}
        onChange={event => onChange(event.target.value)}
      />
      <Button disabled={disabled || !value.trim()}>{submitLabel}</Button>
    </Form>
  )
}
