import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { ChatMessage } from '../../common/meeting.ts'
import { readChat, readNotes, withMissingMessages, withNewMessages } from './side-files.ts'

const folder = mkdtempSync(join(tmpdir(), 'tavrine-'))
afterAll(() => rmSync(folder, { recursive: true }))

function fileOf(content: object): string {
  const path = join(folder, 'file.json')
  writeFileSync(path, JSON.stringify(content))
  return path
}

test('a malformed message costs only itself, and malformed notes read as none', async () => {
  const asked = { role: 'user', content: 'Who?' }
  const messages = [null, asked, { role: 'assistant' }, { role: 'assistant', content: 'Ada', lookup: {} }]
  expect(await readChat(fileOf({ messages }))).toEqual([asked])
  expect(await readNotes(fileOf({ version: 1, sections: [{ id: 'a', title: 'Price' }] }))).toBeNull()
})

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
  expect(withNewMessages([], [asked, elsewhere], [asked])).toEqual([elsewhere])
  expect(withNewMessages([asked, done], [asked, running], [asked, running])).toEqual([asked, done])
})

test('two chats that are united keep each answer with its question', () => {
  const chat = (...texts: string[]) =>
    texts.map((content, i): ChatMessage => ({ role: i % 2 ? 'assistant' : 'user', content }))
  const [here, there] = [chat('Go on.', 'No.', 'Who?', 'Ada.'), chat('Go on.', 'Yes.', 'When?', 'Ada.')]
  expect(withMissingMessages(there, here)).toEqual([...there, ...here])
  expect(withMissingMessages([...there, ...here], here)).toEqual([...there, ...here])
})
