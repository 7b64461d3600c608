import { HOUR_MS } from '../../../common/clock.ts'
import { onAccountChange } from '../../bridge/account.ts'

type HomeChatIntent = { mode: 'new' } | { mode: 'restore'; convId: string }

/** A window event whose detail is the id of the home conversation to show. */
export const openHomeChatEvent = 'tavrine:open-home-chat'

const RESUME_WITHIN_MS = HOUR_MS

let intent: HomeChatIntent | null = null
onAccountChange(() => {
  intent = null
})

/** Which conversation the home chat opens next. Reading it doesn't clear it. */
export function homeChatIntent(): HomeChatIntent | null {
  return intent
}

export function requestNewHomeChat(): void {
  intent = { mode: 'new' }
}

export function requestRestoreHomeChat(convId: string): void {
  intent = { mode: 'restore', convId }
}

/** Without an intent, the newest conversation continues while it is at most an hour old. */
export function chooseHomeConversation({
  newestMeta,
  now,
  intent,
}: {
  newestMeta: { id: string; updatedAt: string } | null | undefined
  now: number
  intent: HomeChatIntent | null
}): 'new' | { restore: string } {
  if (intent) return intent.mode === 'new' ? 'new' : { restore: intent.convId }
  return newestMeta && now - Date.parse(newestMeta.updatedAt) <= RESUME_WITHIN_MS
    ? { restore: newestMeta.id }
    : 'new'
}
