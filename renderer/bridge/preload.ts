import type { PageEnvironment } from '../../bridge/environment.ts'
import { namespaces } from '../../bridge/namespaces.ts'
import { buildNamespace } from './build-bridge.ts'
import { Transport } from './transport.ts'

// The first script of every window's page: it publishes `pellwyn` and keeps the socket to itself.

declare global {
  // written by the server in front of this script
  var shellEnvironment: (PageEnvironment & { windowId: string }) | undefined
}

const { windowId, ...environment } = globalThis.shellEnvironment ?? { windowId: '' }
delete globalThis.shellEnvironment

const transport = new Transport(`ws://${location.host}/?window=${windowId}`)
const members = Object.entries(namespaces).map(
  ([name, table]) => [name, buildNamespace(name, table, transport)] as const,
)
Object.defineProperty(globalThis, 'pellwyn', {
  value: Object.freeze({ ...environment, ...Object.fromEntries(members) }),
  enumerable: true,
})

window.addEventListener('focus', () => transport.windowEvent('focus'))
window.addEventListener('blur', () => transport.windowEvent('blur'))
// a file dropped beside a drop target must not replace the page
for (const type of ['dragover', 'drop']) window.addEventListener(type, event => event.preventDefault())
