/*
 * Holds the company tour as one ordered list and cuts it down to the steps that a member's rights
 * allow. Each step says which view and tab to bring up and which element to light, and the order
 * of the list is the order shown.
 */
import type { MemberMe } from '../../../common/company/identity.ts'
import type { AppView } from '../../store/meeting-store.ts'
import type { CompanyTab } from '../company-store.ts'

interface Step<Id = string> {
  id: Id
  view?: AppView
  companyTab?: CompanyTab
  /** The element name of the lit control. */
  target?: string
  /**
   * The right a member must have to see the step. Without it the step is for everybody.
   */
  need?: keyof MemberMe['can']
}

const companyTourSteps = [
  { id: 'welcome' },
  { id: 'accessStart', view: 'home', target: 'start-access-chip' },
  { id: 'scope', view: 'home', target: 'meetings-scope' },
  { id: 'company', view: 'company', companyTab: 'chat', target: 'sidebar-company' },
  { id: 'myAccess', view: 'company', companyTab: 'access', target: 'company-tab-access' },
  { id: 'notices', view: 'company', target: 'company-tab-notices' },
  { id: 'employees', view: 'company-employees', target: 'sidebar-employees' },
  { id: 'contacts', view: 'vault-browser', target: 'contacts-tab-contacts' },
  { id: 'agentic', target: 'sidebar-research' },
  { id: 'adminHome', view: 'company-admin', target: 'sidebar-admin-home', need: 'oversee' },
  { id: 'members', view: 'company-admin', target: 'admin-tab-members', need: 'admin' },
  { id: 'settings', view: 'company-admin', target: 'admin-tab-settings', need: 'admin' },
  { id: 'finish' },
] as const satisfies Step[]

/**
 * Narrows id to the literal ids of the list, so text keys built from it can be checked by the
 * compiler.
 */
type CompanyTourStep = Step<(typeof companyTourSteps)[number]['id']>

export function companyStepsFor(can: MemberMe['can']): CompanyTourStep[] {
  // The parameter is widened to Step because entries without a need have no such property in their
  // literal type.
  return companyTourSteps.filter((step: Step) => !step.need || can[step.need])
}
