/*
 * Each case puts a partly or wrongly downloaded file on disk, answers the request from a stubbed
 * fetch, and checks what was asked, what is installed and what is left over. The installer and its
 * download code are the real ones, working in a temporary folder.
 */
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { SpeakerModelInstaller } from './model-installer.ts'

const MODEL = 'the whole model'

// The model has 15 characters and the file on disk 9, so the download asks for the rest from byte
// 9. One extra character makes the file too large, and no range is sent.
test.each([
  ['resumes', 'the whole', 206, ['bytes=9-'], true],
  ['starts over when the server ignores the range', 'the whole', 200, ['bytes=9-'], true],
  ['starts over when the file is too large', `${MODEL}!`, 200, [undefined], true],
  ['deletes a damaged file', 'THE WHOLE', 206, ['bytes=9-'], false],
])('a download %s', async (_, onDisk, status, ranges, isInstalled) => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-model-'))
  onTestFinished(() => {
    rmSync(folder, { recursive: true })
    vi.unstubAllGlobals()
  })
  for (const output of ['log', 'warn'] as const) vi.spyOn(console, output).mockReturnValue()
  const asked: unknown[] = []
  vi.stubGlobal('fetch', async (_: string, { headers }: { headers: { Range?: string } }) => {
    asked.push(headers.Range)
    // Status 206 returns just the missing end. Added to the capitalized start it has the right
    // length but the wrong digest.
    return new Response(status === 206 ? MODEL.slice(onDisk.length) : MODEL, { status })
  })
  const download = {
    name: 'm',
    url: 'https://example.com/m',
    bytes: MODEL.length,
    sha256: createHash('sha256').update(MODEL).digest('hex'),
  }
  const installer = new SpeakerModelInstaller(folder, {
    version: 'v',
    files: ['m'],
    downloads: [download],
    isArchive: false,
  })
  mkdirSync(`${installer.dir}.parts`, { recursive: true })
  writeFileSync(`${installer.dir}.parts/m`, onDisk)

  // Two calls at once must share one download, so a single request is expected below.
  expect(await Promise.all([installer.ensure(), installer.ensure()])).toEqual([isInstalled, isInstalled])
  expect(asked).toEqual(ranges)
  // The partial file is gone either way: moved with its folder, or deleted as damaged.
  expect(existsSync(`${installer.dir}.parts/m`)).toBe(false)
  expect(installer.ready() && readFileSync(join(installer.dir, 'm'), 'utf8')).toBe(isInstalled && MODEL)
})
