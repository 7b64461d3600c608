/*
 * Drives `AppWindow` with a fake browser that keeps the event callbacks, so a test can feed in
 * protocol events and see what the window sends or emits.
 */
import { expect, test, vi } from 'vitest'
import type { Browser, PageEvents } from './browser/browser.ts'
import type { Messages } from './messages.ts'
import { AppWindow } from './window.ts'

async function openWindow() {
  const send = vi.fn(async () => ({}))
  let events: PageEvents | undefined
  const openPage = async (_: unknown, given: PageEvents) => {
    events = given
    return { targetId: '', marker: '', isLater: false, send }
  }
  // Being headless spares the opening a question about screens, which this fake couldn't answer.
  const browser = { isHeadless: true, openPage } as unknown as Browser
  const size = { width: 1, height: 1 }
  const window = new AppWindow('main', size, browser, 'http://x', {} as Messages<AppWindow>)
  const loaded = vi.fn()
  window.on('loaded', loaded)
  await window.show()
  return { send, loaded, tell: (method: string) => events?.event(method, {}) }
}

test('the page stands still for no question of the browser', async () => {
  const { send, tell } = await openWindow()
  tell('Page.javascriptDialogOpening')
  // The lookup of the window's state fails on this fake and counts as not minimised, so the answer
  // goes out without the 50 ms waits.
  await vi.waitFor(() => expect(send).toHaveBeenCalledWith('Page.handleJavaScriptDialog', { accept: false }))
})

test('the first load is heard, even if the browser told nothing before', async () => {
  const { loaded, tell } = await openWindow()
  tell('Page.loadEventFired')
  expect(loaded).toHaveBeenCalledOnce()
})
