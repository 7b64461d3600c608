import { expect, test } from 'vitest'
import { readAnswerStream } from './llm-answer.ts'

test('an answer that the provider gives up on halfway is a failure, not a short answer', async () => {
  const events = [
    { choices: [{ delta: { content: 'The price is' } }] },
    { error: { code: 502, message: 'Gone' } },
  ]
  const { body } = new Response(events.map(event => `data: ${JSON.stringify(event)}\n\n`).join(''))
  await expect(readAnswerStream(body!, () => {})).rejects.toMatchObject({ code: 'llm_unavailable' })
})
