import type { ResearchTask } from '../../common/memory/research.ts'
import { accountGuard, dataForAccount } from '../bridge/account.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { isChatOpen, researchOriginOf } from '../memory/client/research-origins.ts'
import { isTaskSettled } from '../memory/client/research-status.ts'
import { fillResearchAnswer } from './chat-messages.ts'

/** One at a time: two tasks of one chat would otherwise overwrite each other's answer. */
let queue = Promise.resolve()

/** Stores a settled task's answer in its chat unless that is on screen. After a failure the chat catches up when shown. */
export function writeBackResearch(task: ResearchTask): Promise<void> {
  const isSameAccount = accountGuard()
  queue = queue
    .then(() => (isSameAccount() ? fillStoredChat(task) : undefined))
    .catch(error => console.warn('[Research] the answer could not be stored in its chat:', error))
  return queue
}

async function fillStoredChat(task: ResearchTask): Promise<void> {
  const origin = researchOriginOf(task)
  if (!isTaskSettled(task) || !origin || isChatOpen(origin)) return
  // the user may open the chat while it loads, and the view then owns it
  if (origin.kind === 'meeting') {
    const stored = await dataForAccount(bridge()?.chat.load(origin.meetingId))
    const messages = stored && fillResearchAnswer(stored, task)
    if (messages && !isChatOpen(origin))
      await resultOf(bridge()?.chat.save(origin.meetingId, messages, stored))
  } else {
    const stored = await dataForAccount(bridge()?.chats.get(origin.convId))
    const messages = stored && fillResearchAnswer(stored.messages, task)
    if (messages && !isChatOpen(origin))
      await resultOf(
        bridge()?.chats.save({ ...stored, messages, updatedAt: new Date().toISOString() }, stored.messages),
      )
  }
}
