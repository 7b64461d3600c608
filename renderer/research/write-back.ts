import type { ResearchTask } from '../../common/memory/research.ts'
import { accountGuard } from '../bridge/account.ts'
import { isChatOpen, researchOriginOf } from '../memory/client/research-origins.ts'
import { isTaskSettled } from '../memory/client/research-status.ts'
import { fillResearchAnswer } from './chat-messages.ts'
import { loadChat, saveChat } from './stored-chat.ts'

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
  const stored = await loadChat(origin)
  const messages = stored && fillResearchAnswer(stored, task)
  // the user may have opened the chat while it loaded, and the view then owns it
  if (messages && !isChatOpen(origin)) await saveChat(origin, messages, stored)
}
