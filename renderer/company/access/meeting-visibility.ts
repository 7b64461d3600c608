import { findCategory } from '../../../common/company/categories.ts'
import type { MemberMe } from '../../../common/company/identity.ts'
import type {
  MeetingVisibility,
  VisibilityChoice,
  VisibilityLevel,
} from '../../../common/company/visibility.ts'
import { usePassing } from '../../kit/passing.ts'
import type { TextKey } from '../../texts/dictionary.ts'
import { useTranslate } from '../../texts/language.tsx'
import { useCompanyAction, useCompanyQuery } from '../controls/requests.ts'

const STATUS_MS = 3500

const refusalTexts: Record<string, TextKey> = {
  not_found: 'company.visibility.notSynced',
  executive_role_only: 'company.errors.executive_role_only',
  category_restricted: 'company.errors.category_restricted',
}

/** Who may open a saved meeting, and the changes that its owner can make. The record changes only once they are saved. */
export function useMeetingVisibility(me: MemberMe, meetingId: string) {
  const t = useTranslate()
  const { data, error, setData } = useCompanyQuery(['visibility', meetingId], company =>
    company.visibility(meetingId),
  )
  // what was read before may have changed since
  const record = error ? undefined : data
  const isUndecided = record?.category === null && record.suggestionState === null
  const asked = useCompanyQuery(
    ['suggestCategory', meetingId],
    company => company.suggestCategory(meetingId),
    isUndecided,
  )
  const stored =
    record?.suggestionState === 'pending'
      ? findCategory(me.policy.restricted_categories, record.suggestedCategory)
      : null
  const suggestion = record?.category ? null : isUndecided ? asked.data?.suggestion : stored
  const people = record?.participantUserIds ?? []
  const { busy, run } = useCompanyAction()
  const [status, setStatus] = usePassing<{ kind: 'ok' | 'error'; text: string }>(STATUS_MS)

  const fail = (text: TextKey) => setStatus({ kind: 'error', text: t(text) })
  const saved = (change: Partial<MeetingVisibility>, text: TextKey) => {
    setData(before => ({ ...before, ...change }))
    setStatus({ kind: 'ok', text: t(text) })
  }
  const queued = (outcome: 'applied' | 'queued', { visibility, participants }: VisibilityChoice) =>
    saved(
      { visibility, participantUserIds: participants, isDefault: false, isWaiting: outcome === 'queued' },
      outcome === 'applied' ? 'company.visibility.saved' : 'company.meetingAccess.queued',
    )

  async function chooseLevel(visibility: VisibilityLevel): Promise<void> {
    const choice = { visibility, participants: [] }
    const queue = () =>
      run(
        company => company.queueVisibility(meetingId, choice),
        outcome => queued(outcome, choice),
      )
    const set = () =>
      run(
        company => company.setVisibility(meetingId, visibility, null),
        data => saved({ ...data, isDefault: false, isWaiting: false }, 'company.visibility.saved'),
      )
    // "Private" must take the chosen colleagues out, which setting the level alone doesn't
    const dropsPeople = visibility === 'participants' && people.length > 0
    if (!dropsPeople && visibility === record?.visibility && !record.isDefault) return
    // a choice that waits must be replaced even while the backend can't be reached; any other isn't queued at once,
    // since a queued level shows as the meeting's own, and the backend may yet refuse it
    const mustQueue = dropsPeople || !record || record.isWaiting
    let result = mustQueue ? await queue() : await set()
    // it isn't in the cloud yet, or nobody knows whether the change was made
    if (!result.ok && ['not_found', 'network', 'unavailable'].includes(result.error)) result = await queue()
    if (!result.ok) fail(refusalTexts[result.error] ?? 'company.visibility.failed')
  }

  async function confirmSuggestion(categoryId: string): Promise<void> {
    const result = await run(
      company => company.setCategory(meetingId, categoryId),
      data =>
        saved({ ...data, isDefault: false, suggestionState: 'confirmed' }, 'company.category.confirmed'),
    )
    if (!result.ok)
      fail(result.error === 'not_found' ? 'company.visibility.notSynced' : 'company.category.failed')
  }

  async function dismissSuggestion(): Promise<void> {
    const result = await run(
      company => company.dismissSuggestion(meetingId),
      () => saved({ suggestionState: 'dismissed' }, 'company.category.dismissed'),
    )
    if (!result.ok) fail('company.category.failed')
  }

  return {
    record,
    isUnknown: error !== undefined,
    people,
    suggestion,
    busy,
    status,
    chooseLevel,
    queued,
    confirmSuggestion,
    dismissSuggestion,
  }
}
