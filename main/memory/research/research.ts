import { perMemory } from '../context/context.ts'
import { ResearchRunner } from './run/research-runner.ts'

/** The runner of an open memory; it closes with it. */
export const researchRunner = perMemory(ctx => {
  const runner = new ResearchRunner(ctx)
  ctx.signal.addEventListener('abort', () => runner.close())
  return runner
})
