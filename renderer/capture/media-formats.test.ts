/*
 * Builds a telephone recording in memory by patching a WAV header, cuts out its second half by
 * packets and checks that the new file can be read and has the right length.
 */
import { expect, test } from 'vitest'
import { joinBytes } from '../../common/bytes.ts'
import { wavHeader } from '../../common/sound/wav.ts'
import { fileOf, openInput, packetsOf } from './media-formats.ts'

test('a telephone recording can be cut into files', async () => {
  const seconds = 2
  const header = new Uint8Array(wavHeader(seconds * 8000, 8000))
  const view = new DataView(header.buffer)
  const [muLaw, bytesASecond, bytesASample, bits] = [7, 8000, 1, 8]
  // The fields are little-endian. With one byte a sample, 8000 bytes make one second.
  view.setUint16(20, muLaw, true)
  view.setUint32(28, bytesASecond, true)
  view.setUint16(32, bytesASample, true)
  view.setUint16(34, bits, true)
  const input = openInput(joinBytes([header, new Uint8Array(seconds * 8000)]))
  const track = (await input.getPrimaryAudioTrack())!
  const packets = []
  for await (const packet of packetsOf(track, { start: 1, end: 2 })) packets.push(packet)
  const file = openInput(new Uint8Array(await fileOf(track, packets)))
  // Zero digits allow a difference of just under half a second, as packets need not end exactly at
  // the cut.
  expect(await file.computeDuration()).toBeCloseTo(1, 0)
})
