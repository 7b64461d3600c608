/** A memory whose model reports what the test wrote. */
import type { ProposalAction, ProposalDecision } from '../../common/memory/proposals.ts'
import type { LlmUsage } from '../../main/ai/llm-usage.ts'
import { runExtract } from '../../main/memory/extraction/extract-meeting.ts'
import type { ExtractionReply } from '../../main/memory/extraction/reply/parse-reply.ts'
import { decideProposal, listProposals } from '../../main/memory/review/proposals.ts'
import { isUndecided } from '../../main/memory/rows/proposals.ts'
import { openTestMemory, type TestMemoryOptions } from './memory.ts'

/** A line, and what the model reports for it. `known` holds words of the entry that the model would find in the prompt. */
export type Said = readonly [
  speaker: string,
  words: string,
  list?: keyof ExtractionReply | 'earlier',
  entry?: object,
]

export const fact = (subject: string, predicate: string, object: string, more = {}) =>
  [
    'items',
    { kind: 'fact', subject, predicate, object, statement: `${subject}: ${object}`, ...more },
  ] as const
export const promise = (owner: string, statement: string, more = {}) =>
  ['items', { kind: 'commitment', subject: owner, owner, statement, ...more }] as const

/** Of the line that holds these words, in the block of what is known or of the open promises. */
const keyIn = (prompt: string, words: string) =>
  prompt
    .split('\n')
    .find(line => /^[CK]\d+ \(/.test(line) && line.includes(words))
    ?.split(' ', 1)[0] ?? null

/** A memory whose model reports, for each line of a meeting, the entry that the test wrote beside it. */
export async function scripted(options: TestMemoryOptions = {}) {
  const replies = new Map<string, string>()
  const prompts: string[] = []
  const model = { calls: 0, meanwhile: (): unknown => undefined }
  const memory = await openTestMemory({
    ...options,
    llm: {
      async complete({ task, ref, user }) {
        prompts.push(user)
        if (task === 'extraction') model.calls++
        await model.meanwhile()
        const reply = replies.get(ref ?? '') ?? replies.get(task) ?? ''
        const text = reply.replace(/(?<="known":)"(.+?)"/g, (_, words) => JSON.stringify(keyIn(user, words)))
        return { text, usage: { usd: 0 } as LlmUsage }
      },
    },
  })
  const { ctx, db } = memory
  const answer = (id: string, said: Said[]) => {
    const reply: Record<string, object[]> = { items: [] }
    said.forEach(([, quote, list, entry], i) => {
      if (list) reply[list] = [...(reply[list] ?? []), { ...entry, evidence: [{ u: i + 1, quote }] }]
    })
    replies.set(id, JSON.stringify(reply))
  }
  const pending = () =>
    listProposals(ctx)
      .filter(({ status }) => status !== 'expired')
      .flatMap(({ id, changes }) =>
        changes.filter(isUndecided).map(change => ({ ...change, proposalId: id })),
      )
  return {
    ...memory,
    model,
    replies,
    prompts,
    pending,
    summaries: () =>
      pending()
        .map(({ summary }) => summary)
        .sort(),
    items: () =>
      db.column(
        `SELECT subject_id || ' ' || predicate || ' ' || COALESCE(object_text, statement) FROM items WHERE status = 'active' ORDER BY 1`,
      ),
    /** `day`: of March, or the whole date. */
    async hold(id: string, day: number | string, ...said: Said[]) {
      answer(id, said)
      memory.saveMeeting({
        id,
        date: typeof day === 'string' ? `${day}T10:00:00.000Z` : `2026-03-0${day}T10:00:00.000Z`,
        lines: said.map(([speaker, words]) => [speaker, words]),
      })
      await memory.runJobs()
    },
    /** The same meeting, for which the model now reports something else. */
    async readAgain(id: string, ...said: Said[]) {
      answer(id, said)
      await runExtract(ctx, id)
    },
    decide(action: ProposalAction, decision: Omit<ProposalDecision, 'changeId'> = { action: 'accept' }) {
      const { proposalId, changeId } = pending().find(change => change.action === action)!
      return decideProposal(ctx, { proposalId, decisions: [{ changeId, ...decision }] })
    },
  }
}
