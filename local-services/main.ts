import { mkdirSync, writeFileSync } from 'node:fs'
import type { Socket } from 'node:net'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { HOUR_MS } from '../common/clock.ts'
import { localServiceHosts } from '../common/local-service-hosts.ts'
import type { OwnKeys } from '../common/providers.ts'
import { surviveFailedPrints } from '../platform/printing.ts'
import { followTimeZone } from '../platform/time-zone.ts'
import { Accounts } from './accounts/accounts.ts'
import { accountRoutes } from './accounts/routes.ts'
import { BlobStore } from './blobs/blob-store.ts'
import { blobRoutes } from './blobs/routes.ts'
import { companyRoutes, mayShareOutside } from './company/routes.ts'
import { unknownDatabaseRoutes } from './database/procedures.ts'
import { dictationRoutes } from './dictation/routes.ts'
import { importRoutes } from './import/routes.ts'
import { keyRoutes } from './keys/routes.ts'
import { languageModelRoutes } from './language-model/routes.ts'
import { minutesRoutes } from './minutes/routes.ts'
import { NO_RELAY, relayFromEnvironment, relayWith } from './relay/relay.ts'
import { Router } from './router.ts'
import { liveRoutes } from './sharing/live.ts'
import { sharingPageRoutes } from './sharing/pages.ts'
import { shareRoutes } from './sharing/shares.ts'
import { transcriptionRoutes } from './speech/files/backend-routes.ts'
import { fileApiRoutes } from './speech/files/file-api-routes.ts'
import { fileTranscriber } from './speech/files/transcribe-file.ts'
import { speechService } from './speech/routes.ts'
import { isSpeechKey, requireSpeechKey, speechKeyRoutes } from './speech/speech-keys.ts'
import { meetingRoutes } from './sync/meetings.ts'
import { recordRoutes } from './sync/records.ts'

// The outside services as one small local program: a first run needs no account anywhere and no internet.
//   --data DIR   what they keep between starts
//   --port N     where they answer; by default any free port
//   --control    opens the addresses by which tests read requests and order faults
// When they answer they print one line of JSON, the application's hosts record. They end when their input closes.

surviveFailedPrints()
followTimeZone()
const { values } = parseArgs({
  options: { data: { type: 'string' }, port: { type: 'string' }, control: { type: 'boolean' } },
})
const folder = resolve(values.data ?? 'local-services-data')
mkdirSync(folder, { recursive: true, mode: 0o700 })

const relay = relayFromEnvironment(process.env)
const accounts = new Accounts(folder)
const blobs = new BlobStore(accounts, folder)
const speech = speechService(values.control)
const transcribeFile = fileTranscriber(relay, speech.takeFileScript)
const router = new Router(
  [
    ...accountRoutes(accounts, values.control),
    ...keyRoutes(accounts),
    ...meetingRoutes(blobs),
    ...recordRoutes(accounts),
    ...shareRoutes(blobs, userId => mayShareOutside(accounts, userId)),
    ...liveRoutes(accounts),
    ...sharingPageRoutes(),
    ...languageModelRoutes(values.control, relay, accounts),
    ...speechKeyRoutes(accounts, relay),
    ...speech.routes,
    ...dictationRoutes(accounts, relay, transcribeFile),
    ...importRoutes(accounts, blobs, transcribeFile),
    ...minutesRoutes(accounts),
    ...transcriptionRoutes(accounts, transcribeFile, relay),
    // this plays the provider, so it must not pass anything on to itself
    ...fileApiRoutes(fileTranscriber(NO_RELAY, speech.takeFileScript), key =>
      isSpeechKey(accounts, key, values.control === true),
    ),
    ...blobRoutes(blobs),
    ...companyRoutes(accounts),
    // last: it matches every table and procedure that no route above has
    ...unknownDatabaseRoutes(),
  ],
  requireSpeechKey(accounts, speech.sockets, values.control === true),
  values.control,
)

if (process.send) {
  // started by the application, which keeps the port and hands over each connection, and the keys from Settings
  process.on('message', (message, socket) => {
    if (socket) router.accept(socket as Socket)
    else if (message !== 'connection') Object.assign(relay, relayWith(message as OwnKeys, process.env))
  })
  // an application that could not start is gone by now
  process.send('ready', (error: Error | null) => error && process.exit())
} else {
  const port = await router.listen(Number(values.port ?? 0))
  writeFileSync(join(folder, 'port'), String(port))
  console.log(JSON.stringify({ ...localServiceHosts(port), ticketFolder: accounts.ticketFolder }))
}

const keepCopy = () => accounts.keepCopy().catch(error => console.error('[LocalServices] no copy:', error))
// not while everybody waits for the first answers
setTimeout(keepCopy, 60_000).unref()
setInterval(keepCopy, HOUR_MS).unref()

// Ctrl+C in a terminal reaches the application too, which may still need them for its last steps
process.on('SIGINT', () => {})
process.stdin.resume()
process.stdin.on('close', () => process.exit())
