/*
 * Checks that merging chats neither loses a message nor doubles one. Messages are compared by
 * content, with a question and its answer taken as a pair.
 */
import { expect, test } from 'vitest'
import { withMissingMessages, withNewMessages } from './chat-merge.ts'
import type { ChatMessage } from './meeting.ts'

test('a saved chat keeps what came in since its writer had read it', () => {
  const [asked, elsewhere, answered, running, done] = [
    { role: 'user', content: 'Asked' },
    { role: 'user', content: 'Asked elsewhere' },
    { role: 'assistant', content: 'Answered' },
    { role: 'assistant', content: '', research: { taskId: 'r1' } },
    { role: 'assistant', content: 'Found', research: { taskId: 'r1', status: 'done' } },
  ] as ChatMessage[] as [ChatMessage, ChatMessage, ChatMessage, ChatMessage, ChatMessage]
  expect(withNewMessages([asked, answered], [asked, elsewhere], [asked])).toEqual([
    asked,
    answered,
    elsewhere,
  ])
  // The writer had read "Asked" and left it out, so it stays out; only the unread message is
  // added.
  expect(withNewMessages([], [asked, elsewhere], [asked])).toEqual([elsewhere])
  // The store holds nothing that was not read, so the running state does not return beside the
  // finished one.
  expect(withNewMessages([asked, done], [asked, running], [asked, running])).toEqual([asked, done])
})

test('two chats that are united keep each answer with its question', () => {
  const chat = (...texts: string[]) =>
    texts.map((content, i): ChatMessage => ({ role: i % 2 ? 'assistant' : 'user', content }))
  // "Go on." and "Ada." occur in both chats, but in different pairs, so neither counts as a
  // duplicate.
  const [here, there] = [chat('Go on.', 'No.', 'Who?', 'Ada.'), chat('Go on.', 'Yes.', 'When?', 'Ada.')]
  expect(withMissingMessages(there, here)).toEqual([...there, ...here])
  // Merging a second time adds nothing.
  expect(withMissingMessages([...there, ...here], here)).toEqual([...there, ...here])
})
