/*
 * Names the families that audit actions fall into and turns an action into its translated family
 * label.
 */
import { eventFamily } from '../../../common/company/audit.ts'
import type { Translate } from '../../texts/language.tsx'

export const auditActionFilters = [
  'meeting',
  'emergency',
  'access',
  'member',
  'team',
  'policy',
  'view_as',
  'mcp_token',
  'mcp',
  'company',
  'agentic',
  'deals',
] as const
type ActionFamily = (typeof auditActionFilters)[number]

export const overviewActionFamilies = auditActionFilters.filter(family => family !== 'team')

/**
 * A family outside labelled becomes "other": given overviewActionFamilies, a team action gets that
 * label, while the default list names it.
 */
export function actionFamilyLabel(
  t: Translate,
  action: string,
  labelled: readonly ActionFamily[] = auditActionFilters,
): string {
  return t(`company.admin.actions.${labelled.find(family => family === eventFamily(action)) ?? 'other'}`)
}
