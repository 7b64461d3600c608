/*
 * Runs `Messages` against the page's `Transport` over a real WebSocket on a free local port, so
 * order, binary values and failures are checked from end to end. The tests share one server, page
 * and connection, and handlers stay registered from one test to the next. A new test therefore
 * needs request channels of its own, since `handle` throws for a channel that is taken.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type WebSocket as ServerSocket, WebSocketServer } from 'ws'
import { Transport } from '../renderer/bridge/transport.ts'
import { Messages, type PageConnection } from './messages.ts'

let server: WebSocketServer
let messages: Messages<string>
let page: Transport
let connection: PageConnection

beforeAll(async () => {
  server = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  await once(server, 'listening')
  messages = new Messages()
  page = new Transport(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`)
  // The wait begins in the same turn in which the page is made, so the connection can't slip by
  // unheard.
  const [socket] = (await once(server, 'connection')) as [ServerSocket]
  connection = messages.connect(socket, 'main', () => {})
})
afterAll(() => server.close())

test('bytes, samples and text keep their order and their kind, both ways', async () => {
  const received: unknown[] = []
  messages.receive('audio', args => received.push(args[0]))
  const samples = new Float32Array([0.5, -1])
  // Odd numbers travel bare and even ones with bytes and samples, so a plain message that overtook
  // one with binary parts would show in the order.
  for (let i = 0; i < 50; i++) page.send('audio', [i % 2 ? i : { at: i, bytes: Uint8Array.of(i), samples }])
  messages.handle('echo', ([value]) => value)
  // This view skips the first byte of its buffer, so sending the whole buffer would bring back the
  // 9 as well.
  const answer = await page.request('echo', [{ deep: [new Uint8Array(new Uint8Array([9, 8, 7]).buffer, 1)] }])
  expect(answer).toEqual({ deep: [Uint8Array.of(8, 7)] })
  // Needs no wait of its own: the request went out after the 50 messages, and its answer is
  // already here.
  expect(received).toEqual(
    Array.from({ length: 50 }, (_, i) => (i % 2 ? i : { at: i, bytes: Uint8Array.of(i), samples })),
  )
})

test('live sound passes a long upload, which arrives whole and before later requests', async () => {
  const order: string[] = []
  for (const channel of ['stt:audio', 'long:note', 'late:audio'])
    messages.receive(channel, () => order.push(channel))
  // A 32-bit float holds whole numbers exactly up to 16,777,216, so each sample can be compared
  // with its index.
  const samples = Float32Array.from({ length: 600_001 }, (_, i) => i)
  messages.handle('long:upload', ([empty, got, small]) => {
    order.push('long:upload')
    const isWhole = (got as Float32Array).every((sample, i) => sample === i)
    return [empty, (got as Float32Array).length, isWhole, small]
  })
  messages.handle('late:start', () => order.push('late:start'))
  // The empty and the one-byte array around the long one show whether the parts are told apart at
  // their edges.
  const upload = () => page.request('long:upload', [new Uint8Array(), samples, Uint8Array.of(7)])
  const answers = [upload(), page.request('late:start', []), upload()]
  page.send('stt:audio', [Uint8Array.of(1)])
  page.send('late:audio', [])
  page.send('long:note', [])
  const [first, , second] = await Promise.all(answers)
  expect(first).toEqual([new Uint8Array(), samples.length, true, Uint8Array.of(7)])
  expect(second).toEqual(first)
  // Goes out last, so its answer shows that the waiting `long:note` has arrived too.
  await page.request('late:start', [])
  // `stt:audio` comes first although it was sent after the requests, while `long:note` waits for
  // both uploads. The place of `late:audio` isn't fixed, so it is checked separately.
  expect(order.filter(channel => channel !== 'late:audio')).toEqual([
    'stt:audio',
    'long:upload',
    'late:start',
    'long:upload',
    'long:note',
    'late:start',
  ])
  // Sound mustn't arrive before the request that starts it. Had it not arrived at all, the index
  // of -1 would fail here too.
  expect(order.indexOf('late:audio')).toBeGreaterThan(order.indexOf('late:start'))
})

test('long answers arrive whole, and before what was pushed while they were written', async () => {
  const lines = Array.from({ length: 9000 }, (_, at) => ({ at, text: '二行' }))
  const order: string[] = []
  messages.handle('lines', () => {
    // Runs after the handler has returned, when its answer is already being written, so the push
    // has to wait for the end of it.
    setImmediate(() => connection.send({ t: 'push', channel: 'changed' }))
    return { lines }
  })
  page.listen('changed', () => order.push('changed'))
  const ask = () => page.request('lines', []).finally(() => order.push('answer'))
  expect(await Promise.all([ask(), ask()])).toEqual([{ lines }, { lines }])
  // Two answers and two pushes.
  await expect.poll(() => order.length).toBe(4)
  expect(order[0]).toBe('answer')
})

test('a request fails when nobody answers it or its handler does', async () => {
  messages.handle('broken', () => {
    throw new Error('no luck')
  })
  await expect(page.request('broken', [])).rejects.toThrow('no luck')
  await expect(page.request('unknown', [])).rejects.toThrow("No handler registered for 'unknown'")
})

test('every subscription hears every event until it ends', async () => {
  const heard: string[] = []
  const callback = (payload: unknown) => heard.push(String(payload))
  const endFirst = page.listen('news', callback)
  // The same callback a second time is a subscription of its own, so "one" is heard twice.
  page.listen('news', callback)
  const told = new Promise<void>(resolve => page.listen('done', () => resolve()))
  connection.send({ t: 'push', channel: 'news', payload: 'one' })
  await expect.poll(() => heard).toEqual(['one', 'one'])
  endFirst()
  // Ending it again must not take away the other subscription, which shares the callback.
  endFirst()
  connection.send({ t: 'push', channel: 'news', payload: 'two' })
  // Pushed after "two", so once it arrives, every "two" that was going to be heard has been.
  connection.send({ t: 'push', channel: 'done' })
  await told
  expect(heard).toEqual(['one', 'one', 'two'])
})
