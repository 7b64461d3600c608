import type { PageEnvironment } from '../../bridge/environment.ts'
import { namespaces } from '../../bridge/namespaces.ts'
import { blockBrowserControls } from './browser-controls.ts'
import { buildNamespace } from './build-bridge.ts'
import { copyAsText } from './copied-page.ts'
import { Transport } from './transport.ts'

// The first script of every window's page: it publishes `pellwyn` and keeps the socket to itself.

declare global {
  // written by the server in front of this script
  var shellEnvironment:
    | (PageEnvironment & { windowId: string; theme?: string; transcriptFontSize?: number })
    | undefined
}

const {
  windowId,
  theme = 'dark',
  transcriptFontSize = 14,
  ...environment
} = globalThis.shellEnvironment ?? { windowId: '' }
delete globalThis.shellEnvironment

// before the first paint, so that a light window never flashes dark
document.documentElement.dataset.theme = theme
document.documentElement.style.setProperty('--transcript-size', `${transcriptFontSize}px`)

const transport = new Transport(`ws://${location.host}/?window=${windowId}`)
const members = Object.entries(namespaces).map(
  ([name, table]) => [name, buildNamespace(name, table, transport)] as const,
)
Object.defineProperty(globalThis, 'pellwyn', {
  value: Object.freeze({ ...environment, ...Object.fromEntries(members) }),
  enumerable: true,
})

window.addEventListener('focus', () => transport.notify({ t: 'window', event: 'focus' }))
window.addEventListener('blur', () => transport.notify({ t: 'window', event: 'blur' }))
blockBrowserControls()
copyAsText()
// a file dropped beside a drop target must not replace the page
for (const type of ['dragover', 'drop']) window.addEventListener(type, event => event.preventDefault())

// the application opens no second window for a page: such addresses go to the main process
const openElsewhere = (url: string) => transport.notify({ t: 'link', url: new URL(url, location.href).href })
window.open = url => {
  if (url) openElsewhere(String(url))
  return null
}
for (const type of ['click', 'auxclick'] as const) {
  window.addEventListener(type, event => {
    const link = event.target instanceof Element ? event.target.closest('a') : null
    const isOpenedByClick = link?.target === '_blank' || event.shiftKey
    const wantsWindow =
      event.button === 1 ||
      event.ctrlKey ||
      event.metaKey ||
      // in a text that is being written, a click sets the caret
      (isOpenedByClick && !link?.isContentEditable)
    if (!link?.href || event.defaultPrevented || !wantsWindow) return
    event.preventDefault()
    openElsewhere(link.href)
  })
}
