import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { Accounts } from './accounts/accounts.ts'
import { accountRoutes } from './accounts/routes.ts'
import { controlRoutes } from './control.ts'
import { keyRoutes } from './keys/routes.ts'
import { languageModelRoutes } from './language-model/routes.ts'
import { meetingRoutes } from './meetings.ts'
import { Router } from './router.ts'

// The outside services as one small local program: a first run needs no account anywhere and no internet.
//   --data DIR   what they keep between starts
//   --control    opens the addresses by which tests read requests and order faults
// It prints one line of JSON, the hosts record of the application, and ends when its input closes.

const { values } = parseArgs({ options: { data: { type: 'string' }, control: { type: 'boolean' } } })
const folder = values.data ?? join(process.cwd(), 'local-services-data')
mkdirSync(folder, { recursive: true, mode: 0o700 })

const accounts = new Accounts(folder)
const router: Router = new Router(
  [
    ...(values.control ? controlRoutes(() => router) : []),
    ...accountRoutes(accounts, values.control),
    ...keyRoutes(accounts),
    ...meetingRoutes(accounts),
    ...languageModelRoutes(values.control),
  ],
  [],
)

// the same port every time, because addresses of this start end up in files
const portFile = join(folder, 'port')
const port = await router.listen(storedPort())
writeFileSync(portFile, String(port))

const http = `http://127.0.0.1:${port}`
const socket = `ws://127.0.0.1:${port}`
console.log(
  JSON.stringify({
    webBase: http,
    backendUrl: `${http}/backend`,
    backendPublicKey: 'local',
    llmGateway: `${http}/models`,
    sttApi: `${http}/speech`,
    sttLive: `${socket}/speech`,
    sttBackup: `${socket}/speech-backup`,
    blobStore: http,
  }),
)

process.stdin.resume()
process.stdin.on('close', () => process.exit())

function storedPort(): number {
  try {
    return Number(readFileSync(portFile, 'utf8')) || 0
  } catch {
    return 0
  }
}
