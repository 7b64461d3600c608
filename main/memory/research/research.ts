import type { ResearchStartRequest, ResearchTask } from '../../../common/memory/research.ts'
import { CodedError } from '../../basics/requests.ts'
import { type MemoryContext, perMemory } from '../context/context.ts'
import { ResearchRunner } from './run/research-runner.ts'

/** The runner of an open memory; it closes with it. */
export const researchRunner = perMemory(ctx => {
  const runner = new ResearchRunner(ctx)
  ctx.signal.addEventListener('abort', () => runner.close())
  return runner
})

export function startResearch(ctx: MemoryContext, request: ResearchStartRequest): ResearchTask {
  if (typeof request?.question !== 'string' || !request.question.trim())
    throw new CodedError('question-required', 'question-required')
  return researchRunner(ctx).start(request)
}
