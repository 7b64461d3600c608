/*
 * Builds the page's object from the real namespace table over a fake wire and checks what reaches
 * that wire. Calls are recorded as a channel followed by its arguments, and the tests take the
 * newest record off again. Events need no trigger, because the fake calls a listener back as soon
 * as it is registered.
 */
import { expect, test, vi } from 'vitest'
import { DICTATION_PORT_MESSAGE } from '../../bridge/dictation.ts'
import { namespaces } from '../../bridge/namespaces.ts'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { buildNamespace } from './build-bridge.ts'

const sent: unknown[] = []
const wire = {
  request: (channel: string, args: unknown[]) => {
    sent.push([channel, ...args])
    // Every request fails after being recorded, so the tests see what was sent without needing an
    // answer.
    return Promise.reject(new Error('nobody'))
  },
  send: (channel: string, args: unknown[]) => void sent.push([channel, ...args]),
  listen: (channel: string, callback: (payload: unknown) => void) => {
    // The channel name serves as payload, which lets a test read from the callback's argument
    // which channel was used.
    callback(channel)
    return () => {}
  },
}
const built = Object.fromEntries(
  Object.entries(namespaces).map(([name, members]) => [name, buildNamespace(name, members, wire)]),
) as unknown as Pellwyn

test('members shape their arguments and find their channels', async () => {
  const calls: Array<[() => unknown, unknown[]]> = [
    [() => built.company.me(1 as never), ['company:me', false]],
    [() => built.company.me(true), ['company:me', true]],
    [() => built.company.setAccess(['a'], 'own'), ['company:setAccess', ['a'], 'own', []]],
    [() => built.company.openEmergency(), ['company:openEmergency', null]],
    [() => built.chat.suggest('text' as never), ['chat:suggest', { context: 'text' }]],
    [() => built.stt.sendAudio(Uint16Array.of(1)), ['stt:audioData', Uint8Array.of(1, 0)]],
    [() => built.dictation.history.delete('x'), ['dictation:history:delete', 'x']],
    [
      () => built.log.rendererError('s', 'm'),
      ['log:rendererError', { source: 's', message: 'm', stack: undefined }],
    ],
    [() => built.analytics.track('Event'), ['analytics:track', 'Event']],
  ]
  for (const [call, expected] of calls) {
    const result = call()
    // Members that return a promise pass on the fake's rejection, which would otherwise count as
    // unhandled and fail the run.
    if (result instanceof Promise) await result.catch(() => {})
    expect(sent.pop()).toEqual(expected)
  }
  // The caller gets undefined here, not a promise that it would have to handle.
  expect(built.analytics.track('Event')).toBeUndefined()
})

test('what is posted at a port that the page gets is sent', async () => {
  const postMessage = vi.fn()
  vi.stubGlobal('window', { postMessage })
  built.dictation.capture.openPort()
  // The third argument of `postMessage` is the transfer list, and its single port is the page's
  // end of the channel.
  const [message, , [port]] = postMessage.mock.lastCall as [unknown, string, [MessagePort]]
  expect(message).toEqual({ type: DICTATION_PORT_MESSAGE })
  port.postMessage(Uint8Array.of(1, 2))
  // Ports deliver asynchronously, so the check repeats until the bytes arrive. A failed try also
  // takes a record off, such as the one left by the last `track` call.
  await vi.waitFor(() => expect(sent.pop()).toEqual(['dictation:capturePort', Uint8Array.of(1, 2)]))
  // An open port can keep Node's event loop running after the test.
  port.close()
})

test('listeners hear their event, signals hear no payload', () => {
  const heard: unknown[][] = []
  const callback = (...args: unknown[]) => void heard.push(args)
  built.sync.onRemovedElsewhere(callback)
  built.stt.onAudioDropped(callback)
  built.dictation.pill.onView(callback)
  expect(heard).toEqual([['sync:removedElsewhere'], [], ['dictation:pill']])
})
