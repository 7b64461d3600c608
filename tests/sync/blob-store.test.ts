/*
 * Tests the blob client over real HTTP against a router and a store in the same process. The tests
 * share one store, and each uses pathnames of its own, so none depends on what another left
 * behind. Two accounts exist, and the grant route allows uploads only below `things/`.
 */
import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { buffer } from 'node:stream/consumers'
import { upload } from '@vercel/blob/client'
import { afterAll, expect, test } from 'vitest'
import { localServiceHosts } from '../../common/local-service-hosts.ts'
import { BlobStore } from '../../local-services/blobs/blob-store.ts'
import { blobRoutes, uploadGrantRoute } from '../../local-services/blobs/routes.ts'
import { Router } from '../../local-services/router.ts'
import { BlobClient } from '../../main/sync/blobs/blob-client.ts'

const folder = mkdtempSync(join(tmpdir(), 'tavrine-blobs-'))
const accountOf = (request: Request) => {
  // The token is the account's id itself, and any other token belongs to nobody.
  const id = /^Bearer (ann|ben)$/.exec(request.headers.get('authorization') ?? '')?.[1]
  return id ? { id } : null
}
const store = new BlobStore({ database: new DatabaseSync(':memory:'), accountOf }, folder)
const grants = uploadGrantRoute(store, '/grant', (_, pathname) => pathname.startsWith('things/'))
const router = new Router([grants, ...blobRoutes(store)], [])
const hosts = localServiceHosts(await router.listen())
const client = new BlobClient(hosts)
const put = (accessToken: string, pathname: string, bytes: Uint8Array = randomBytes(9)) =>
  client.upload({ tokenRoute: '/grant', accessToken, pathname, body: [bytes] })

afterAll(() => {
  router.close()
  rmSync(folder, { recursive: true })
})

test('an object of several parts comes back whole, and tells its size', async () => {
  // These are 17,825,792 random bytes, so a part that was lost, repeated or swapped would show in
  // the comparison.
  const bytes = randomBytes(17 * 1024 * 1024)
  const url = await put('ann', 'things/big.tve', bytes)
  expect((await buffer(client.download(url))).equals(bytes)).toBe(true)
  expect(await client.cloudObjectBytes(url)).toBe(bytes.length)

  // Here the upload is made by the library's own client, and the account travels in the payload
  // instead of an authorization header.
  const options = { handleUploadUrl: `${hosts.webBase}/grant`, clientPayload: '{"jwt":"ann"}' }
  const small = await upload('things/small', 'in one request', { access: 'public', ...options })
  expect(String(await buffer(client.download(small.url)))).toBe('in one request')
})

test('an address from an earlier start is read at the port of today', async () => {
  const url = await put('ann', 'things/old', Buffer.from('kept'))
  const old = url.replace(new URL(url).port, '1')
  expect(client.isAppBlobUrl(old)).toBe(true)
  expect(String(await buffer(client.download(old)))).toBe('kept')
  expect(await client.cloudObjectBytes(old)).toBe(4)
  // a hosted store has no such addresses
  const hosted = new BlobClient({ ...hosts, blobStore: 'https://blobs.example' })
  // The second address has the hosted store's name but another port, and that alone makes it
  // foreign.
  expect([old, 'https://blobs.example:1/x'].map(each => hosted.isAppBlobUrl(each))).toEqual([false, false])
})

test('strangers, foreign objects and foreign hosts are refused', async () => {
  // This has to be stored first, because ben is refused below for a pathname that he could
  // otherwise use.
  const url = await put('ann', 'things/mine')
  await expect(put('nobody', 'things/other')).rejects.toThrow()
  await expect(put('ben', 'things/mine')).rejects.toThrow('403')
  await expect(put('ann', 'elsewhere/mine')).rejects.toThrow('403')
  // This pathname passes the prefix rule of the grant route, so the dots are what is refused, with
  // 400 instead of 403.
  await expect(put('ann', 'things/../mine')).rejects.toThrow('400')
  // Both names lead to the same machine, but the client goes by the host as written.
  await expect(buffer(client.download(url.replace('127.0.0.1', 'localhost')))).rejects.toThrow('not an app')
})
