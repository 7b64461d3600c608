/*
 * Lets signed-in accounts upload objects and lets anyone read them. An upload starts at the grant
 * route, which checks the account and returns a client token for one pathname; the upload routes
 * then accept that token alone. Parts of a multipart upload are remembered in the grant itself,
 * and both kinds of upload end in `publish`. Reads go by URL, without a token, and may ask for a
 * range.
 */
import { randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { basename } from 'node:path'
import { Readable } from 'node:stream'
import { isRecord, parseJson } from '../../common/values.ts'
import { json, type Route, routesOf } from '../router.ts'
import type { BlobStore, Grant, StoredBlob } from './blob-store.ts'

/**
 * At least two segments, and none may begin with a dot: "a/b.txt" passes, while "a", "a/.b" and
 * "a/../b" do not.
 */
const PATHNAME = /^[\w-]+(\/[\w-][\w.-]*)+$/
/**
 * Sent for every object whatever the uploader declares; `nosniff` keeps browsers from guessing
 * another type.
 */
const CONTENT_TYPE = 'application/octet-stream'

const refuse = (status: number, code: string, message: string) => json({ error: { code, message } }, status)

/** A backend route that hands the store's client its token, for the pathnames that `mayWrite` allows. */
export function uploadGrantRoute(
  store: BlobStore,
  path: string,
  mayWrite: (userId: string, pathname: string) => boolean,
): Route {
  const answer: Route['answer'] = async request => {
    const body = parseJson(await request.text())
    const isEvent = isRecord(body) && body.type === 'blob.generate-client-token'
    // Any other event or a malformed body leaves `pathname` undefined, which the next check
    // answers with 400.
    const { pathname, clientPayload } = isEvent && isRecord(body.payload) ? body.payload : {}
    if (typeof pathname !== 'string' || !PATHNAME.test(pathname)) return json({ error: 'bad_request' }, 400)
    const payload = parseJson(String(clientPayload))
    // The session token arrives inside the body. The pattern keeps out characters such as line
    // breaks, on which building the header below would throw.
    const jwt = isRecord(payload) && /^[\w.-]+$/.test(String(payload.jwt)) ? payload.jwt : ''
    const signed = new Request(request.url, { headers: { Authorization: `Bearer ${jwt}` } })
    const account = store.access.accountOf(signed)
    if (!account) return json({ error: 'unauthorized' }, 401)
    // False when `mayWrite` declines, null when the object belongs to another account; both are
    // answered with 403.
    const clientToken = mayWrite(account.id, pathname) && store.grant(account.id, pathname)
    return clientToken
      ? json({ type: 'blob.generate-client-token', clientToken })
      : json({ error: 'forbidden' }, 403)
  }
  return { method: 'POST', path, answer }
}

/** The blob store itself: uploads with a client token, whole or in parts, and public reads with ranges. */
export function blobRoutes(store: BlobStore): Route[] {
  const granted =
    (work: (grant: Grant, request: Request, origin: string) => Promise<Response>): Route['answer'] =>
    (request, { url }) => {
      // A missing header becomes an empty token, which matches no grant.
      const grant = store.grantOf(request.headers.get('authorization')?.replace(/^Bearer /i, '') ?? '')
      if (!grant || grant.pathname !== url.searchParams.get('pathname')) {
        return refuse(403, 'forbidden', 'The token does not allow this pathname')
      }
      if (request.headers.get('x-vercel-blob-access') !== 'public') {
        return refuse(400, 'bad_request', 'The local blob store has public objects only')
      }
      return work(grant, request, url.origin)
    }
  const publish = async (grant: Grant, parts: string[], origin: string) => {
    const { pathname, userId } = grant
    // Checked again because two accounts can hold grants for the same free pathname, and the other
    // may have published first.
    if ((store.find(pathname)?.userId ?? userId) !== userId) return refuse(403, 'forbidden', 'Access denied')
    await store.publish(grant, parts)
    const url = store.urlOf(origin, pathname)
    const contentDisposition = `attachment; filename="${basename(pathname)}"`
    const described = { pathname, contentType: CONTENT_TYPE, contentDisposition, etag: `"${randomUUID()}"` }
    return json({ url, downloadUrl: `${url}?download=1`, ...described })
  }

  // The client calls this with "create", then "upload" for each part, then "complete". The upload
  // id is looked up in the caller's own grant, so an id from another grant is unknown here.
  const multipart = granted(async (grant, request, origin) => {
    const action = request.headers.get('x-mpu-action')
    if (action === 'create') {
      const uploadId = randomUUID()
      grant.uploads.set(uploadId, new Map())
      return json({ key: grant.pathname, uploadId })
    }
    const uploadId = request.headers.get('x-mpu-upload-id') ?? ''
    const parts = grant.uploads.get(uploadId)
    if (!parts) return refuse(400, 'bad_request', 'Unknown upload')
    if (action === 'upload') {
      const path = await store.writePart(await request.arrayBuffer())
      // A part sent again under the same number takes the place of the earlier one.
      parts.set(Number(request.headers.get('x-mpu-part-number')), path)
      return json({ etag: basename(path) })
    }
    const listed = parseJson(await request.text())
    if (action !== 'complete' || !Array.isArray(listed) || !listed.every(isRecord)) {
      return refuse(400, 'bad_request', 'Unknown multipart action')
    }
    // The order of the list does not matter. Sorting by value puts part 10 after part 2, which the
    // default text order would not.
    const numbers = listed.map(({ partNumber }) => Number(partNumber)).sort((a, b) => a - b)
    const files = numbers.flatMap(number => parts.get(number) ?? [])
    // Parts that were never uploaded drop out above: of 1, 2 and 3 with 2 absent, two files remain
    // for three numbers.
    if (files.length < numbers.length) return refuse(400, 'bad_request', 'A listed part was not uploaded')
    // Forgotten before publishing, since publishing deletes the part files; a second "complete"
    // finds an unknown upload.
    grant.uploads.delete(uploadId)
    return publish(grant, files, origin)
  })

  return routesOf({
    'POST /blob-api/mpu': multipart,
    'PUT /blob-api/': granted(async (grant, request, origin) =>
      publish(grant, [await store.writePart(await request.arrayBuffer())], origin),
    ),
    'GET /blobs/*': (request, { url }) => {
      const blob = store.findByUrl(url.href)
      return blob ? serve(blob, request.headers.get('range')) : refuse(404, 'not_found', 'Blob not found')
    },
  })
}

function serve({ path, size }: StoredBlob, range: string | null): Response {
  // With 100 bytes, "bytes=10-19" sends 10 bytes and "bytes=90-" sends 90 to 99. Other forms, such
  // as "bytes=-5", do not match and get the whole object with status 200.
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(range ?? '') ?? []
  const start = Number(first ?? 0)
  // Both ends are inclusive. An empty object gives -1, hence a length of 0, and any matched range
  // on it is answered with 416.
  const end = Math.min(last ? Number(last) : size, size - 1)
  if (first && start > end)
    return new Response(null, { status: 416, headers: { 'Content-Range': `bytes */${size}` } })
  const headers = {
    'Content-Type': CONTENT_TYPE,
    'X-Content-Type-Options': 'nosniff',
    'Accept-Ranges': 'bytes',
    'Content-Length': String(end - start + 1),
    ...(first ? { 'Content-Range': `bytes ${start}-${end}/${size}` } : {}),
  }
  // An empty object has no valid `end` to read up to, so no stream is opened.
  const body = size ? Readable.toWeb(createReadStream(path, { start, end, highWaterMark: 1 << 20 })) : null
  return new Response(body as ReadableStream | null, { status: first ? 206 : 200, headers })
}
