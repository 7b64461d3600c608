export function NeedsSpeakersBanner() {
  return null
}
