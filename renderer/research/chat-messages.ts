/*
 * Holds the pure rules for chat messages that stand for research. A placeholder carries only the
 * task's id, and is later replaced by the answer, the failure or a note that the task is missing.
 * The functions return new arrays and leave the given messages as they are.
 */
import { withoutPassageKeys } from '../../common/answers/citations.ts'
import type { ChatMessage, ResearchChatMarker } from '../../common/meeting.ts'
import type { ResearchTask } from '../../common/memory/research.ts'
import { isTaskSettled } from '../memory/client/research-status.ts'

/** Stands for a research task in a chat until its answer is there. */
export function researchPlaceholder(taskId: string, extra: Pick<ChatMessage, 'at'> = {}): ChatMessage {
  return { role: 'assistant', content: '', ...extra, research: { taskId } }
}

/** False for the empty slot that an interrupted answer leaves. */
export function isKeptMessage({ content, research }: ChatMessage): boolean {
  // A research placeholder has no content either, yet it must stay or its answer would have no
  // place to land.
  return Boolean(content.trim() || research)
}

/**
 * Placeholders and failed research have no content and are left out. Passage keys are taken out of
 * answers, not out of the user's own words.
 */
export function historyForModel(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages
    .filter(({ content }) => content.trim())
    .map(({ role, content, at }) => ({
      role,
      content: role === 'assistant' ? withoutPassageKeys(content) : content,
      at,
    }))
}

/** Null when the task hasn't settled, or no message waits for it. */
export function fillResearchAnswer<Message extends ChatMessage>(
  messages: readonly Message[],
  task: ResearchTask,
) {
  if (!isTaskSettled(task)) return null
  // A task that didn't finish as done gives an empty answer, even if it carries some text.
  const done = task.status === 'done' ? task : null
  return settle(messages, {
    content: done?.answer ?? '',
    research: {
      taskId: task.id,
      status: task.status,
      citations: done?.citations ?? [],
      coverage: done?.coverage ?? null,
      resultStatus: done?.resultStatus ?? null,
      ...(task.error && { error: task.error }),
    },
  })
}

export function markResearchMissing<Message extends ChatMessage>(
  messages: readonly Message[],
  taskId: string,
) {
  return settle(messages, { research: { taskId, status: 'missing' } })
}

function settle<Message extends ChatMessage>(
  messages: readonly Message[],
  outcome: { content?: string; research: ResearchChatMarker },
): Message[] | null {
  const waits = ({ research }: Message) =>
    research?.taskId === outcome.research.taskId && !isTaskSettled(research)
  // Null tells the caller that there is nothing to store. Otherwise order and number stay the
  // same, so callers can match messages by index.
  return messages.some(waits)
    ? messages.map(message => (waits(message) ? { ...message, ...outcome } : message))
    : null
}
