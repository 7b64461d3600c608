/*
 * Measures the evidence gathered for home chat answers against a bare SQLite full-text search over
 * the same segments. The setup saves the office meetings and runs the jobs, then copies the
 * segment texts into the plain table, so both sides search the same words. Further cases check
 * that questions about unknown things are reported as not found.
 */
import { DatabaseSync } from 'node:sqlite'
import { beforeAll, expect, test } from 'vitest'
import type { Passage } from '../../../common/memory/search.ts'
import { embed } from '../../../local-services/language-model/embeddings.ts'
import { openTestMemory } from '../../../tests/support/memory.ts'
import { OFFICE_MEETINGS, OFFICE_PEOPLE } from '../../../tests/support/office-meetings.ts'
import { gatherAnswerEvidence } from './answer-evidence.ts'

/**
 * Caps both sides alike: only the first eight passages of either search count.
 */
const SHOWN = 8
const memory = await openTestMemory({
  llm: {
    embed: async texts => ({
      model: 'words',
      dims: 1_543,
      vectors: texts.map(text => Float32Array.from(embed(text))),
    }),
  },
})
const plain = new DatabaseSync(':memory:')

beforeAll(async () => {
  await memory.ctx.identity.applyOps(
    OFFICE_PEOPLE.map(name => ({ op: 'upsertEntity', kind: 'person', name })),
  )
  memory.clock.ms = Date.parse('2026-12-27T10:00:00Z')
  OFFICE_MEETINGS.forEach(memory.saveMeeting)
  await memory.runJobs()
  await memory.runJobs()
  // The copy is made after the jobs have run, because segments added later would be absent from
  // this table and skew the comparison. The porter tokenizer stems English words, so "movers" also
  // matches "mover".
  plain.exec(`CREATE VIRTUAL TABLE passages USING fts5 (text, tokenize = 'porter')`)
  const insert = plain.prepare('INSERT INTO passages VALUES (?)')
  for (const text of memory.db.column<string>('SELECT text FROM segments')) insert.run(text)
})

/** The last of the questions, asked after the others. */
async function found(questions: string[]): Promise<Passage[]> {
  // Earlier questions become user turns without any replies between them. For "A > B > C", A and B
  // are the history and C is the question.
  const messages = questions.slice(0, -1).map(content => ({ role: 'user' as const, content }))
  const request = { requestId: 'r', question: questions.at(-1)!, messages }
  return (await gatherAnswerEvidence(memory.ctx, request, new AbortController().signal)).passages
}

function foundByPlainSearch(question: string): string[] {
  // The quotes make each word a plain FTS5 string, so that "not" or "or" in a question can't act
  // as an operator. "What's" becomes "What" and "s". A question without a single word character
  // would throw here.
  const match = question.match(/\w+/g)!.map(word => `"${word}"`)
  return plain
    .prepare('SELECT text FROM passages WHERE passages MATCH ? ORDER BY rank LIMIT ?')
    .all(match.join(' OR '), SHOWN)
    .map(({ text }) => String(text))
}

// Each answer is a piece of text that a passage must contain exactly, including case. Within a
// question, " > " separates the turns of a conversation.
test.each<[string, Array<[question: string, answer: string]>]>([
  [
    'people',
    [
      ['What do we know about Marek?', 'Marek Dvorak:'],
      ['When did we last meet Lars?', 'Lars Aune:'],
      ['Who is Henrik Falk?', 'Henrik Falk:'],
      ['What does Pilar want from us?', 'borrow five bikes'],
      ['What is Jonas working on?', 'Jonas Keller:'],
      ["What's going on with Dylan?", 'a bit tired'],
      ['What did I agree with Rosa Benitez?', 'Rosa Benitez'],
    ],
  ],
  [
    'paraphrases',
    [
      ['Where is Marek moving to?', 'post in Graz'],
      ['What salary does Rosa expect?', 'Fifty-four thousand'],
      ['Which colours does Lars prefer?', 'Green and the orange'],
      ['Why was Ingrid away in November?', 'sister is getting married'],
      ['What collateral did Greta ask for?', 'building as security'],
      ['What does Jonas say about the break-in?', 'eleven thousand four hundred'],
    ],
  ],
  [
    'things',
    [
      ['How much rent will we pay?', 'six thousand two hundred a month'],
      ['Where are we staying in Cologne?', 'Lindenhof'],
      ['What is the marketing budget for next year?', 'cap it at eighty'],
      ['When does the robot arrive?', 'fourteenth of December'],
      ['How long are camera recordings kept?', 'Three days, then it overwrites'],
      ['When do the movers come?', 'eleventh of January'],
    ],
  ],
  [
    'titles',
    [
      ['What did we decide about the office move?', 'go for Mill Lane'],
      ['Summarize the Christmas party meeting', 'school near the station'],
      ['What was said in the supplier review?', 'near Porto'],
      ['What came out of the budget round?', 'cap it at eighty'],
    ],
  ],
  [
    'follow-ups',
    [
      ['Why did we not take the tram depot? > What did we take instead?', 'go for Mill Lane'],
      ['Which supplier did we pick for tyres? > Why them?', 'take back what is broken'],
      ['What happened to Piet? > How long is he out?', "can't lift anything for five weeks"],
      ['Who is Rosa? > What did the bank say? > What about Dylan?', 'a bit tired'],
    ],
  ],
])('questions about %s find at least what plain full-text search finds', async (_, questions) => {
  // Misses are collected over the whole group instead of failing at the first one, since the
  // limits below apply to the group.
  const missed = { ours: [] as string[], plain: [] as string[] }
  for (const [asked, answer] of questions) {
    const holds = (text: string) => text.includes(answer)
    const passages = await found(asked.split(' > '))
    if (!passages.slice(0, SHOWN).some(({ text }) => holds(text))) missed.ours.push(asked)
    // Plain search gets the whole chain as one query, so for follow-ups it also matches the words
    // of the earlier questions.
    if (!foundByPlainSearch(asked).some(holds)) missed.plain.push(asked)
  }
  // Two limits apply together. A question that both searches miss passes this first one, but two
  // such questions in a group fail the second, which allows a single miss whatever plain search
  // does.
  expect(missed.ours.filter(question => !missed.plain.includes(question))).toEqual([])
  expect(missed.ours.length).toBeLessThanOrEqual(1)
})

test.each([
  'What did we decide about the helicopter?',
  'Who is Barnaby Quill?',
  'Summarize the zeppelin meeting',
])('%s (unknown)', async question => {
  // Calls the gathering directly, because `found` returns only the passages and the status is what
  // counts here.
  const request = { requestId: 'r', question, messages: [] }
  const { status } = await gatherAnswerEvidence(memory.ctx, request, new AbortController().signal)
  expect(status).toBe('nothing_found')
})
