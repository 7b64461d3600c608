/*
 * Pure rules behind the deletion dialog: what can be reversed, which figures and consequences to
 * show, and when a typed name counts. Results are text keys with parameters, which the components
 * translate.
 */
import type { DeletionPreview, DeletionScope } from '../../../../common/memory/edits.ts'
import type { TextWithParams } from '../../display/texts.ts'

/**
 * For every name but `research`, the text key is also the preview field that holds the number.
 */
const count = (
  what: 'meetings' | 'aiItems' | 'userItems' | 'relations' | 'notes' | 'research',
  n: number,
): TextWithParams => ({ key: `memory.deletion.${what}`, params: { n } })

/**
 * A scope not named here counts as irreversible, and so gets the warning and the red button.
 */
export function isReversible(scope: DeletionScope): boolean {
  return scope === 'remove_from_vault' || scope === 'unlink_meetings'
}

/** The figures beside a choice. */
export function scopeCounts(scope: DeletionScope, preview: DeletionPreview): TextWithParams[] {
  if (isReversible(scope)) return [count('meetings', preview.meetings)]
  const fields = scope === 'permanent' ? (['aiItems', 'userItems', 'notes'] as const) : (['aiItems'] as const)
  return fields.map(field => count(field, preview[field]))
}

/**
 * `meetingCount` may be lower than `preview.meetings`, when only some were ticked.
 */
export function deletionSummary(
  scope: DeletionScope,
  preview: DeletionPreview,
  meetingCount: number,
): { removed: TextWithParams[]; kept: TextWithParams[] } {
  const always: TextWithParams = { key: 'memory.deletion.keptAlways' }
  const userKept: TextWithParams = { key: 'memory.deletion.userKept' }
  const counts = (...fields: Array<'aiItems' | 'userItems' | 'relations' | 'notes'>) =>
    fields.map(field => count(field, preview[field]))
  const mentions = preview.researchTasksMentioning
  switch (scope) {
    case 'remove_from_vault':
      return { removed: [], kept: [always, { key: 'memory.deletion.hiddenItems' }, userKept] }
    case 'unlink_meetings':
      return {
        removed: [
          { key: 'memory.deletion.attendance', params: { name: preview.name } },
          count('meetings', meetingCount),
        ],
        kept: [always, userKept],
      }
    case 'delete_ai_memories':
      // Relations are mentioned only if there are any: 5 AI items and 0 relations give one line,
      // not two.
      return {
        removed: preview.relations > 0 ? counts('aiItems', 'relations') : counts('aiItems'),
        kept: [always, ...counts('userItems', 'notes')],
      }
    case 'permanent':
      // The four counts are listed even at 0; research tasks only when some mention the contact.
      return {
        removed: [
          ...counts('aiItems', 'userItems', 'relations', 'notes'),
          ...(mentions > 0 ? [count('research', mentions)] : []),
        ],
        kept: [always],
      }
  }
}

/** Case, character width and extra spaces don't matter. */
export function confirmsName(typed: string, name: string): boolean {
  // "  ＡＮＮＡ   Berg " becomes "anna berg". The empty check matters if the name itself is blank, as
  // an empty field would then match it.
  const normalize = (text: string) => text.normalize('NFKC').trim().replace(/\s+/g, ' ').toLocaleLowerCase()
  return normalize(typed) !== '' && normalize(typed) === normalize(name)
}
