import { expect, test, vi } from 'vitest'
import type { Browser, PageEvents } from './browser/browser.ts'
import type { Messages } from './messages.ts'
import { AppWindow } from './window.ts'

test('a question that nobody answers does not keep the page from recording for ever', async () => {
  vi.useFakeTimers()
  const send = vi.fn(async () => ({}))
  let events: PageEvents | undefined
  const openPage = async (_: unknown, given: PageEvents) => {
    events = given
    return { targetId: '', marker: '', isLater: false, send }
  }
  const browser = { isHeadless: true, openPage } as unknown as Browser
  const window = new AppWindow(
    'main',
    { width: 1, height: 1 },
    browser,
    'http://x',
    {} as Messages<AppWindow>,
  )
  await window.show()
  const answer = ['Page.handleJavaScriptDialog', { accept: false }]
  events?.event('Page.javascriptDialogOpening', {})
  await vi.advanceTimersByTimeAsync(19_000)
  events?.event('Page.javascriptDialogClosed', {})
  events?.event('Page.javascriptDialogOpening', {})
  await vi.advanceTimersByTimeAsync(19_000)
  expect(send.mock.calls).not.toContainEqual(answer)
  await vi.advanceTimersByTimeAsync(1000)
  expect(send.mock.calls).toContainEqual(answer)
  vi.useRealTimers()
})
