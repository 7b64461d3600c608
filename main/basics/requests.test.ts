/*
 * Sends failures through a handler that `createHandle` installed, and checks what the page is told
 * and whether the error was logged. The log is a mock, cleared before each test, so each case sees
 * only its own calls.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { mainText } from '../texts/main-text.ts'
import { logErrorOnce } from './error-log.ts'
import { CodedError, createHandle } from './requests.ts'

vi.mock('./error-log.ts', () => ({ logErrorOnce: vi.fn() }))
beforeEach(() => vi.clearAllMocks())

async function failureOf(error: Error) {
  const handlers: Array<(args: unknown[]) => Promise<unknown>> = []
  // Keeps the installed function, so that it can be called as a page's request would.
  const handle = createHandle({ handle: (_: string, answer: never) => handlers.push(answer) } as never)
  handle('notes', { get: () => Promise.reject(error) })
  return { result: await handlers[0]!(['m']), isLogged: vi.mocked(logErrorOnce).mock.calls.length > 0 }
}

/**
 * Brackets and a line break in the folder's name must not keep the message from being recognised
 * as a text for the user.
 */
const inFolder = mainText('errors.filesLeftBehind', { folder: '/home/ana/Board (2)\nMay' })

test.each([
  [new Error(mainText('errors.meetingNotFound')), { error: mainText('errors.meetingNotFound') }, true],
  [new Error(inFolder), { error: inFolder }, true],
  [new Error('note-too-large'), { error: 'note-too-large' }, true],
  [
    new Error('Share upload failed (500): {"error":"x"}'),
    { code: 'unexpected', error: expect.any(String) },
    true,
  ],
  [new TypeError('x is undefined'), { code: 'unexpected', error: expect.any(String) }, true],
  [new CodedError('llm_refused', 'LLM API error (403): <html>'), { code: 'llm_refused' }, true],
  [new CodedError('not-ready', 'not-ready'), { code: 'not-ready' }, false],
])('%o tells the page %o', async (error, told, logged) => {
  const { result, isLogged } = await failureOf(error)
  expect(result).toMatchObject({ success: false, ...told })
  // toMatchObject ignores additional fields, so a code that was not expected has to be ruled out
  // separately.
  expect('code' in (result as object)).toBe('code' in told)
  expect(isLogged).toBe(logged)
})
