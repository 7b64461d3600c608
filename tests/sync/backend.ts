/*
 * Puts the meeting, record, share and blob routes behind one HTTP server in the test's own
 * process, with a database in memory and the blobs in a folder. The parts are returned along with
 * the port, so a test can read or change the stored data while clients are talking to the server.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { localServiceHosts } from '../../common/local-service-hosts.ts'
import { BlobStore } from '../../local-services/blobs/blob-store.ts'
import { blobRoutes } from '../../local-services/blobs/routes.ts'
import { Router } from '../../local-services/router.ts'
import { shareRoutes } from '../../local-services/sharing/shares.ts'
import { meetingRoutes } from '../../local-services/sync/meetings.ts'
import { recordRoutes } from '../../local-services/sync/records.ts'

/** The local services' sync and share routes, where an account's token is simply its id. */
export async function startBackend({
  logged = true,
  folder = mkdtempSync(join(tmpdir(), 'tavrine-sync-')),
} = {}) {
  const database = new DatabaseSync(':memory:')
  const accountOf = (request: Request) => {
    // "Bearer user-ann" gives the id "user-ann". A missing header or another form gives null,
    // which means no account.
    const id = /^Bearer (user-\w+)$/.exec(request.headers.get('authorization') ?? '')?.[1]
    return id ? { id } : null
  }
  /** The accounts whose company has turned off public links. */
  const withoutLinks = new Set<string>()
  const blobs = new BlobStore({ database, accountOf }, folder)
  const routes = [
    ...meetingRoutes(blobs),
    ...recordRoutes(blobs.access),
    ...shareRoutes(blobs, userId => !withoutLinks.has(userId)),
    ...blobRoutes(blobs),
  ]
  const router = new Router(routes, [], logged)
  const port = await router.listen()
  // The folder is removed even if the caller passed it in.
  const close = () => {
    router.close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
  }
  return { folder, database, withoutLinks, blobs, router, port, hosts: localServiceHosts(port), close }
}

export type Backend = Awaited<ReturnType<typeof startBackend>>
