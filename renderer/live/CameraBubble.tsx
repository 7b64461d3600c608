export function CameraBubble() {
  return null
}
