import { expect, test } from 'vitest'
import { type InterleaverMessage, PCMInterleaver } from './pcm-interleaver.ts'

function interleaver() {
  const posted: InterleaverMessage[] = []
  return { posted, processor: new PCMInterleaver(message => posted.push(message)) }
}

const lane = (length: number, sample: number) => new Float32Array(length).fill(sample)

test('sixteen quanta make a batch that begins with the microphone', () => {
  const { posted, processor } = interleaver()
  for (let i = 0; i < 33; i++) processor.process([[lane(128, 0.5), lane(128, -0.5)]])
  expect(posted).toHaveLength(2)
  for (const batch of posted as ArrayBuffer[]) {
    expect(batch.byteLength).toBe(8192)
    expect([...new Int16Array(batch, 0, 4)]).toEqual([16_383, -16_384, 16_383, -16_384])
  }
})

test('samples beyond the range are clamped, and what is no number is silence', () => {
  const { posted, processor } = interleaver()
  const mic = lane(2048, 0)
  mic.set([1, -1, 1.5, Number.NaN])
  processor.process([[mic, lane(2048, 0)]])
  const samples = new Int16Array(posted[0] as ArrayBuffer)
  expect([0, 2, 4, 6].map(at => samples[at])).toEqual([32_767, -32_768, 32_767, 0])
})

test('lanes that lose step start anew with the microphone, and each episode is reported once', () => {
  const { posted, processor } = interleaver()
  const good = () => processor.process([[lane(128, 0.5), lane(128, 0)]])
  const bad = () => processor.process([[lane(128, 0.5), lane(0, 0)]])
  for (const step of [good, bad, bad, good, bad]) step()
  expect(posted).toEqual([
    { type: 'desync', micCount: 256, sysCount: 128, desyncCount: 1, micLen: 128, sysLen: 0 },
    { type: 'desync', micCount: 640, sysCount: 256, desyncCount: 3, micLen: 128, sysLen: 0 },
  ])
  for (let i = 0; i < 16; i++) good()
  expect(posted).toHaveLength(3)
  expect(new Int16Array(posted[2] as ArrayBuffer)[0]).toBe(16_383)
})

test('a reset drops the unfinished batch and keeps the counts', () => {
  const { posted, processor } = interleaver()
  for (let i = 0; i < 15; i++) processor.process([[lane(128, 0.5), lane(128, 0)]])
  // a lane that is missing altogether is counted, but nothing can be joined
  processor.process([[lane(128, 0.5)]])
  processor.process([])
  for (const message of [null, 'reset', { cmd: 'other' }, { cmd: 'reset' }]) processor.command(message)
  const counts = { type: 'counts', reason: 'reset', micCount: 2048, sysCount: 1920, desyncCount: 0 }
  expect(posted).toEqual([counts])
  for (let i = 0; i < 15; i++) processor.process([[lane(128, 0.5), lane(128, 0)]])
  expect(posted).toHaveLength(1)
})
