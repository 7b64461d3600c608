/*
 * Checks that stopping a recorder gives its chunks as one blob, whether it stops, hangs or throws,
 * and null when nothing was recorded.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { stopRecorder } from './stop-recorder.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * The given stop is called with this object as `this`, so a test can fire the onstop that
 * stopRecorder set just before.
 */
const recorder = (stop: (this: MediaRecorder) => void, state = 'recording') =>
  ({ state, mimeType: 'audio/webm;codecs=opus', stop }) as unknown as MediaRecorder

test('the last slice, which comes with the stop, is part of the recording', async () => {
  const chunks = [new Blob(['first '])]
  const stopping = recorder(function () {
    chunks.push(new Blob(['last']))
    this.onstop?.(new Event('stop'))
  })
  const blob = await stopRecorder(stopping, chunks, 'audio')
  expect([await blob?.text(), blob?.type]).toEqual(['first last', 'audio/webm;codecs=opus'])
})

test('a recorder that never stops, or fails to, gives what it recorded until then', async () => {
  vi.useFakeTimers()
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const chunks = [new Blob(['kept'])]
  const hanging = stopRecorder(
    recorder(() => {}),
    chunks,
    'audio',
  )
  // Reaches the default timeout of 5000 ms, after which the 4 bytes of "kept" are the result.
  await vi.advanceTimersByTimeAsync(5000)
  expect((await hanging)?.size).toBe(4)
  const failing = recorder(() => {
    throw new Error('gone')
  })
  expect((await stopRecorder(failing, chunks, 'audio'))?.size).toBe(4)
  // One error from the timeout, one from the throw.
  expect(error).toHaveBeenCalledTimes(2)
  expect(await stopRecorder(null, [], 'video')).toBeNull()
})
