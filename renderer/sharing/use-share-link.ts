import { useRef, useState } from 'react'
import { isPublishedHere, type ShareInfo, type ShareOptions } from '../../common/share.ts'
import { withTimeout } from '../../common/timers.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { invalidate, setQueryData, useBridgeQuery } from '../bridge/query.ts'
import { resultOf } from '../bridge/result.ts'
import { usePassing } from '../kit/passing.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { failureReason } from '../texts/refusal.ts'
import {
  accessOptions,
  isProtected,
  knownLink,
  missingChoice,
  type ShareChoices,
  UNCHANGED,
  withLangParam,
} from './share-rules.ts'

const COPIED_MS = 2500
const PULL_MS = 5000

/** The share of one meeting, and what the user is about to make of it. */
export function useShareLink(meetingId: string, isOpen: boolean) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const key = ['share', 'get', meetingId] as const
  const { data: share = null } = useBridgeQuery(key, pellwyn => pellwyn.share.get(meetingId), {
    refetchOn: ({ sync }, refetch) => [sync.onUpdated(refetch)],
  })
  const { data: isPublic } = useBridgeQuery(
    ['share', 'isPublished', meetingId, share?.share_id, share?.shared_at],
    pellwyn => pellwyn.share.isPublished(meetingId),
    { enabled: isOpen && share !== null },
  )
  const [choices, setChoices] = useState(UNCHANGED)
  const [creating, setCreating] = useState(false)
  /** Another device published the link anew, so the one known here opens nothing. */
  const [otherLink, setOtherLink] = useState<'asking' | 'kept' | null>(null)
  const [copied, setCopied] = usePassing<true>(COPIED_MS)
  const [error, setError] = useState<string | null>(null)
  const pulled = useRef<Promise<unknown>>(undefined)

  const copy = (url: string) =>
    navigator.clipboard.writeText(withLangParam(url, lang)).then(
      () => setCopied(true),
      // the link stands in the popover, to be copied by hand
      () => {},
    )

  async function takeBack(url: string): Promise<void> {
    setCopied(null)
    const { clipboard } = navigator
    if ((await clipboard.readText()) === withLangParam(url, lang)) await clipboard.writeText('')
  }

  function prepare(): void {
    void prepared()
    // another device may have published a link since the last sync
    const pull = resultOf(bridge()?.sync.pullNow())
    pulled.current = withTimeout(PULL_MS, pull, 'no answer').catch(() => {})
  }

  async function prepared(): Promise<ShareInfo | null> {
    if (share) return share
    const result = await resultOf(bridge()?.share.prepare(meetingId))
    if (!result.success) return share
    setQueryData(key, result.data)
    return result.data
  }

  /** A link that is known is copied at once, and the upload follows. */
  async function createShareLink(media: ShareOptions): Promise<void> {
    const current = await prepared()
    const problem = missingChoice(current, choices, Date.now())
    if (problem) return setError(t(problem))
    const early = otherLink || isProtected(current, choices) ? null : knownLink(current, choices, Date.now())
    if (early) void copy(early)
    if (creating) return
    setCreating(true)
    setOtherLink(otherLink && 'kept')
    setError(null)
    await pulled.current
    const result = await resultOf(
      bridge()?.share.create(meetingId, { ...media, ...accessOptions(current, choices, Date.now()) }),
    )
    setCreating(false)
    if (!result.success && result.code === 'other_link') {
      if (early) void takeBack(early).catch(() => {})
      return setOtherLink('asking')
    }
    if (!result.success) {
      setError(failureReason(result) || t('failures.shareLink'))
      // the text may be published although the recording is not
      return invalidate(key)
    }
    setQueryData(key, result.data)
    setOtherLink(null)
    setChoices(latest => (latest === choices ? UNCHANGED : latest))
    if (result.data.url !== early) await copy(result.data.url)
  }

  async function removeLink(): Promise<void> {
    setError(null)
    const result = await resultOf(bridge()?.share.remove(meetingId))
    if (!result.success) return setError(failureReason(result) || t('failures.removeLink'))
    if (share) void takeBack(share.url).catch(() => {})
    setOtherLink(null)
    setQueryData(key, result.data)
  }

  // another device may have published or removed it
  const isPublished = isPublic ?? isPublishedHere(share)
  // one that would only work after the next upload must not be copied by hand
  const link =
    isPublished && isPublishedHere(share) && knownLink(share, { ...choices, expiry: null }, Date.now())
  return {
    ...{ share, choices, creating, error, prepare, createShareLink, isPublished, removeLink },
    mustReplace: otherLink === 'asking',
    keepLink: () => setOtherLink('kept'),
    link: !otherLink && link && withLangParam(link, lang),
    protect: isProtected(share, choices),
    copied: copied === true,
    choose: (changed: Partial<ShareChoices>) => {
      setChoices({ ...choices, ...changed })
      setError(null)
    },
  }
}
