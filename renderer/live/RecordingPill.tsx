export function RecordingPill() {
  return null
}
