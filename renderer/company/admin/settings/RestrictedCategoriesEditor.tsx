/*
 * Edits the list of restricted categories as drafts and sends it as a whole on Save. State keeps
 * the list as it was read beside the drafts, because saving compares the two to find this user's
 * own changes. Save reads the policy afresh, merges those changes into it and writes the result.
 * The answer then becomes the new starting point for both lists. Without admin rights the fields
 * are disabled and the buttons are gone.
 */
import { useState } from 'react'
import {
  type CategoryDraft,
  categoriesFromDrafts,
  categoryDraft,
  categoryVisibilities,
  MAX_CATEGORIES,
  MAX_CATEGORY_TEXT,
  type RestrictedCategory,
  withOwnChanges,
} from '../../../../common/company/categories.ts'
import { Button } from '../../../kit/Button.tsx'
import { inputClass } from '../../../kit/fields.ts'
import layout from '../../../kit/layout.module.css'
import { Section, SettingsBlock } from '../../../kit/Section.tsx'
import { useTranslate } from '../../../texts/language.tsx'
import { ErrorLine, Note } from '../../controls/Blocks.tsx'
import { LabelledField, optionsOf, Select } from '../../controls/Fields.tsx'
import { useCompanyAction } from '../../controls/requests.ts'

/**
 * The same object is appended for each added category, so it must not be changed in place. Both
 * onChange handlers spread the draft into a new one.
 */
const newDraft: CategoryDraft = {
  id: '',
  label_ja: '',
  label_en: '',
  keywords: '',
  visibility: 'participants',
}

/**
 * The draft's field, then the name of its text. The labels are cut at MAX_CATEGORY_TEXT, keywords
 * have no such limit, and Save needs both labels to hold more than spaces but lets the keywords be
 * empty.
 */
const textFields = [
  ['label_ja', 'categoryJa'],
  ['label_en', 'categoryEn'],
  ['keywords', 'categoryKeywords'],
] as const

/**
 * Builds read and drafts from the same list, so right after a load or a save there are no changes
 * of one's own between them.
 */
const stateOf = (read: RestrictedCategory[], saved: boolean) => ({
  read,
  drafts: read.map(categoryDraft),
  saved,
})

/** Unlike the other settings, these are saved together and only when asked. */
export function RestrictedCategoriesEditor({
  categories,
  canAdmin,
}: {
  categories: RestrictedCategory[]
  canAdmin: boolean
}) {
  const t = useTranslate()
  // The function runs for the first render only. A later categories prop, such as after another
  // setting was saved, therefore doesn't overwrite what is being typed.
  const [{ read, drafts, saved }, setState] = useState(() => stateOf(categories, false))
  const { busy, error, setError, run } = useCompanyAction()
  // Leaves read untouched, as it must stay the list the drafts started from, and takes away the
  // "saved" notice, which no longer holds.
  const edit = (next: CategoryDraft[]) => setState({ read, drafts: next, saved: false })
  // Also locked during a save, because its answer replaces all drafts and anything typed meanwhile
  // would be lost.
  const disabled = !canAdmin || busy

  const save = () =>
    run(
      async company => {
        // Somebody else may have changed the list since it was read. Say read held A and B, the
        // drafts hold A alone and the policy now has A, B and C: sending just the drafts would
        // lose C along with B.
        const policy = await company.policy()
        // A failed read is returned as the action's own result, and nothing is written: without
        // the current list there is nothing to merge into.
        if (!policy.ok) return policy
        const now = policy.data.restricted_categories
        // The order of the arguments matters: the list as first read, the user's version of it,
        // and the current one.
        const restricted_categories = withOwnChanges(read, categoriesFromDrafts(drafts), now)
        return company.updatePolicy({ restricted_categories })
      },
      policy => (policy ? setState(stateOf(policy.restricted_categories, true)) : setError('network')),
    )
  return (
    <Section title={t('company.manage.settings.categoriesTitle')}>
      <SettingsBlock description={t('company.manage.settings.categoriesBody')}>
        {drafts.length === 0 && <Note>{t('company.manage.settings.categoriesNone')}</Note>}
      </SettingsBlock>
      {drafts.map((draft, index) => (
        <SettingsBlock key={index}>
          <div className={layout.columns} style={{ gap: 8 }}>
            {textFields.map(([name, label]) => (
              <LabelledField key={name} label={t(`company.manage.settings.${label}`)}>
                <input
                  className={inputClass}
                  aria-label={t(`company.manage.settings.${label}`)}
                  maxLength={name === 'keywords' ? undefined : MAX_CATEGORY_TEXT}
                  value={draft[name]}
                  disabled={disabled}
                  onChange={event => edit(drafts.with(index, { ...draft, [name]: event.target.value }))}
                />
              </LabelledField>
            ))}
            <LabelledField label={t('company.manage.settings.categoryWho')}>
              <Select
                label={t('company.manage.settings.categoryWho')}
                options={optionsOf(categoryVisibilities, level =>
                  t(
                    `company.manage.settings.${level === 'executive' ? 'categoryExecutive' : 'categoryPrivate'}`,
                  ),
                )}
                value={draft.visibility}
                disabled={disabled}
                onChange={visibility => edit(drafts.with(index, { ...draft, visibility }))}
              />
              {canAdmin && (
                <Button variant="dangerSoft" disabled={busy} onClick={() => edit(drafts.toSpliced(index, 1))}>
                  {t('company.manage.settings.categoryRemove')}
                </Button>
              )}
            </LabelledField>
          </div>
        </SettingsBlock>
      ))}
      {canAdmin && (
        <SettingsBlock>
          <ErrorLine code={error} />
          <div className={layout.buttons}>
            {saved && (
              <span role="status" className={layout.small}>
                {t('company.manage.settings.categorySaved')}
              </span>
            )}
            <Button
              variant="secondary"
              disabled={busy || drafts.length >= MAX_CATEGORIES}
              onClick={() => edit([...drafts, newDraft])}
            >
              {t('company.manage.settings.categoryAdd')}
            </Button>
            <Button
              disabled={busy || drafts.some(({ label_ja, label_en }) => !label_ja.trim() || !label_en.trim())}
              onClick={save}
            >
              {t('company.manage.settings.categorySave')}
            </Button>
          </div>
        </SettingsBlock>
      )}
    </Section>
  )
}
