/**
 * Stops each track of the stream; null is left alone.
 */
export function stopTracks(stream: MediaStream | null): void {
  for (const track of stream?.getTracks() ?? []) track.stop()
}
