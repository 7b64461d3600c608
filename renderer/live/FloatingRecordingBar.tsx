export function FloatingRecordingBar() {
  return null
}
