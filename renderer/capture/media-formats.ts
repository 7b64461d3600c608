import {
  ADTS,
  BlobSource,
  BufferTarget,
  EncodedAudioPacketSource,
  type EncodedPacket,
  EncodedPacketSink,
  FLAC,
  Input,
  type InputAudioTrack,
  MATROSKA,
  MkvOutputFormat,
  MP3,
  MP4,
  MPEG_TS,
  OGG,
  Output,
  QTFF,
  UrlSource,
  WAVE,
  WavOutputFormat,
  WEBM,
} from 'mediabunny'

/** No playlists: they name other files. */
const FORMATS = [MP3, MP4, QTFF, WEBM, MATROSKA, WAVE, OGG, ADTS, FLAC, MPEG_TS]

/** An address is read as far as it is needed, and never held whole. */
export function openInput(source: string | Uint8Array | Blob): Input {
  const given =
    typeof source === 'string'
      ? new UrlSource(source, { getRetryDelay: () => null })
      : new BlobSource(source instanceof Blob ? source : new Blob([source as BlobPart]))
  return new Input({ formats: FORMATS, source: given })
}

export async function* packetsOf(
  track: InputAudioTrack,
  { start, end }: { start: number; end: number } = { start: 0, end: Number.POSITIVE_INFINITY },
): AsyncGenerator<EncodedPacket> {
  const sink = new EncodedPacketSink(track)
  const first = (start > 0 && (await sink.getPacket(start))) || undefined
  for await (const packet of sink.packets(first)) {
    if (packet.timestamp >= end) return
    yield packet
  }
}

/** A small file with these packets alone. The browser decodes and resamples it faster than it does packet by packet. */
export async function fileOf(
  track: InputAudioTrack,
  packets: readonly EncodedPacket[],
): Promise<ArrayBuffer> {
  const [codec, decoderConfig] = [await track.getCodec(), await track.getDecoderConfig()]
  if (!codec || !decoderConfig) throw new Error('the codec is unknown')
  const target = new BufferTarget()
  const matroska = new MkvOutputFormat()
  // which can't hold the sound of telephone recordings
  const format = matroska.getSupportedAudioCodecs().includes(codec) ? matroska : new WavOutputFormat()
  const output = new Output({ format, target })
  const source = new EncodedAudioPacketSource(codec)
  output.addAudioTrack(source)
  await output.start()
  const from = packets[0]?.timestamp ?? 0
  for (const packet of packets)
    await source.add(packet.clone({ timestamp: packet.timestamp - from }), { decoderConfig })
  await output.finalize()
  return target.buffer as ArrayBuffer
}
