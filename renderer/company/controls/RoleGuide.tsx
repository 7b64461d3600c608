/*
 * Explains the company roles, either as a list that folds out or as a single line for one role.
 * Both take a role's explanation from the same dictionary entry, so they can't disagree.
 */
import { type CompanyRole, companyRoles } from '../../../common/company/roles.ts'
import layout from '../../kit/layout.module.css'
import { useTranslate } from '../../texts/language.tsx'
import styles from './RoleGuide.module.css'

/**
 * The highlighted role is marked with aria-current; with null no role is marked.
 */
export function RoleGuide({ highlight }: { highlight: CompanyRole | null }) {
  const t = useTranslate()
  return (
    <details className={styles.guide}>
      <summary>{t('company.manage.members.roleGuideTitle')}</summary>
      <ul>
        {companyRoles.map(role => (
          <li key={role} aria-current={role === highlight}>
            <p className={layout.strong}>{t(`company.roles.${role}`)}</p>
            <p className={layout.soft}>{t(`company.manage.members.roleGuide.${role}`)}</p>
          </li>
        ))}
      </ul>
      <p className={layout.small}>{t('company.manage.members.roleGuideEveryone')}</p>
    </details>
  )
}

/**
 * For use next to a choice of role, where the full list would be too long.
 */
export function RoleGuideLine({ role }: { role: CompanyRole }) {
  const t = useTranslate()
  return (
    <p className={layout.small} data-testid="role-guide-line">
      {t(`company.manage.members.roleGuide.${role}`)}
    </p>
  )
}
