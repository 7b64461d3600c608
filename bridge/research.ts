/*
 * Lets a page start and manage research tasks by id, and hear of tasks as they change or come up
 * in a chat.
 */
import type { ResearchStartRequest, ResearchStatus, ResearchTask } from '../common/memory/research.ts'
import { listener, request } from './contract.ts'

/**
 * A channel is spelled out where the member's name differs from it: `remove` uses
 * `research:delete`, and two listeners hear `chat:` events, which carry a `requestId`.
 */
export const research = {
  start: request<[ResearchStartRequest], ResearchTask>(),
  list: request<
    [filter?: { limit?: number; originMeetingId?: string; status?: ResearchStatus }],
    ResearchTask[]
  >(),
  get: request<[taskId: string], ResearchTask | null>(),
  cancel: request<[taskId: string], boolean>(),
  remove: request<[taskId: string], boolean>('research:delete'),
  pin: request<[taskId: string, pinned: boolean], boolean>(),
  onUpdate: listener<ResearchTask>(),
  onDispatched: listener<{ requestId: string; task: ResearchTask }, 'chat:researchDispatched'>(
    'chat:researchDispatched',
  ),
  onSuggested: listener<{ requestId: string; question: string }, 'chat:researchSuggested'>(
    'chat:researchSuggested',
  ),
}
