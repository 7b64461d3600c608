/*
 * Puts the switch between a member's own meetings and the company's above whichever of the two is
 * showing. The choice is kept in the company store, so useCompanyScope gives other components the
 * same answer as the switch.
 */
import { lazy, type ReactNode, Suspense } from 'react'
import { SegmentedControl } from '../../kit/SegmentedControl.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { meetingsScopes, useCompanyMember, useCompanyStore } from '../company-store.ts'
import { optionsOf } from '../controls/Fields.tsx'
import frame from '../controls/frame.module.css'

/**
 * React's lazy expects a module with a default export, so the named one is wrapped. The browser's
 * code is loaded when it is first rendered.
 */
const Browser = lazy(async () => ({
  default: (await import('./CompanyMeetingsBrowser.tsx')).CompanyMeetingsBrowser,
}))

/** Whether a company member has chosen the company's meetings in place of their own. */
export function useCompanyScope(): boolean {
  // Membership is checked along with the stored scope, so a scope left at 'company' has no effect
  // once there is no member.
  const isMember = useCompanyMember() !== null
  const scope = useCompanyStore(store => store.meetingsScope)
  return isMember && scope === 'company'
}

/** Lets a company member switch between their own meetings, which are the children, and the company's. */
export function MeetingsScope({ children }: { children: ReactNode }) {
  const t = useTranslate()
  const isMember = useCompanyMember() !== null
  const scope = useCompanyStore(store => store.meetingsScope)
  const isCompanyScope = useCompanyScope()
  return (
    <>
      {isMember && (
        <div className={frame.scopeSwitch} data-testid="meetings-scope">
          <SegmentedControl
            label={t('company.scope.label')}
            options={optionsOf(meetingsScopes, each => t(`company.scope.${each}`))}
            value={scope}
            onChange={useCompanyStore.getState().setMeetingsScope}
          />
        </div>
      )}
      {isCompanyScope ? (
        <Suspense>
          <Browser />
        </Suspense>
      ) : (
        children
      )}
    </>
  )
}
