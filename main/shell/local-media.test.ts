/*
 * Tests serveLocalMedia against real files in a temporary folder: a library, a picked file beside
 * it, and decoys that must be refused. Range requests are checked by status, headers and the
 * length of the streamed body. The name and content type rules are tested directly.
 */
import { mkdir, mkdtemp, realpath, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { beforeAll, expect, test } from 'vitest'
import { isMediaFileName } from '../library/meeting-folder.ts'
import { mediaContentType, serveLocalMedia } from './local-media.ts'

let root: string
let picked: string
/**
 * One of the folders doesn't exist, so the access check has to cope with that as well.
 */
const get = (path: string, range?: string) =>
  serveLocalMedia(encodeURI(path), range, {
    folders: async () => [root, '/missing'],
    isPickedImportFile: p => p === picked,
  })

beforeAll(async () => {
  // The temporary folder may itself be reached through a link. The service compares real paths, so
  // picked has to be one too.
  const base = await realpath(await mkdtemp(join(tmpdir(), 'tavrine-')))
  root = join(base, 'library')
  picked = join(base, 'talk.mkv')
  await mkdir(join(root, 'meeting'), { recursive: true })
  await writeFile(join(root, 'meeting', 'audio.mp3'), 'x'.repeat(1000))
  await writeFile(join(root, 'meeting', 'transcript.txt'), 'secret')
  await writeFile(join(root, 'audio.wav'), '')
  await writeFile(picked, 'film')
  await writeFile(join(base, 'audio.mp3'), 'outside')
  // Its path begins with the library's path, which a plain prefix comparison would take for
  // inside.
  await mkdir(`${root}-other`)
  await writeFile(join(`${root}-other`, 'audio.mp3'), 'outside')
  // Name and place look right, but the real path lies outside the library.
  await symlink(join(base, 'audio.mp3'), join(root, 'meeting', 'audio.ogg'))
})

// For 'bytes=500-2000' the end is cut to 999, so the length is 999 - 500 + 1 = 500. 'bytes=-0'
// starts at 1000, past the last byte, hence 416. Two ranges don't fit the accepted form and give
// the whole file, still as 206.
test.each([
  [undefined, 200, 1000, undefined],
  ['bytes=0-', 206, 1000, 'bytes 0-999/1000'],
  ['bytes=-100', 206, 100, 'bytes 900-999/1000'],
  ['bytes=-5000', 206, 1000, 'bytes 0-999/1000'],
  ['bytes=-0', 416, undefined, 'bytes */1000'],
  ['bytes=500-2000', 206, 500, 'bytes 500-999/1000'],
  ['bytes=1000-', 416, undefined, 'bytes */1000'],
  ['bytes=0-10,20-30', 206, 1000, 'bytes 0-999/1000'],
])('range %s', async (range, status, length, contentRange) => {
  const answer = await get(join(root, 'meeting', 'audio.mp3'), range)
  expect(answer.status).toBe(status)
  expect(answer.headers['Content-Length']).toBe(length)
  expect(answer.headers['Content-Range']).toBe(contentRange)
  // Refusals carry a string; only streams need reading.
  if (typeof answer.body !== 'string') expect(await text(answer.body)).toHaveLength(length as number)
})

test('only media of the library and picked files leave the disk', async () => {
  const statusOf = async (path: string) => (await get(path)).status
  expect(await statusOf(join(root, 'meeting', 'transcript.txt'))).toBe(403)
  expect(await statusOf(join(root, 'meeting', 'audio.ogg'))).toBe(403)
  expect(await statusOf(join(root, '..', 'audio.mp3'))).toBe(403)
  expect(await statusOf(join(`${root}-other`, 'audio.mp3'))).toBe(403)
  // A missing file has no real path, so 404 comes before the access check.
  expect(await statusOf(join(root, 'meeting', 'audio.m4a'))).toBe(404)
  expect(await statusOf(picked)).toBe(200)
  // The lone percent sign can't be decoded, so the answer is 404 even though this access admits
  // every path.
  expect(
    (await serveLocalMedia('/%', undefined, { folders: async () => [], isPickedImportFile: () => true }))
      .status,
  ).toBe(404)
  // With size 0 the last byte is -1, so start 0 lies after the end and the range is refused.
  expect((await get(join(root, 'audio.wav'), 'bytes=0-')).headers['Content-Range']).toBe('bytes */0')
})

test('types and names', () => {
  expect(['audio.MP3', 'screen.webm', 'audio.txt', 'my audio.mp3'].map(isMediaFileName)).toEqual([
    true,
    true,
    false,
    false,
  ])
  expect(['audio.MP3', 'screen.webm', 'audio.webm', 'a.xyz'].map(mediaContentType)).toEqual([
    'audio/mpeg',
    'video/webm',
    'audio/webm',
    'application/octet-stream',
  ])
})
