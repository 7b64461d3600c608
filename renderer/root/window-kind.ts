type WindowKind = 'main' | 'floating' | 'camera' | 'dictation-pill'

/** Which window this page is: the main process opens each small one with its own hash. */
export function windowKind(hash: string): WindowKind {
  if (hash === '#/floating') return 'floating'
  if (hash === '#/camera') return 'camera'
  if (hash === '#/dictation-pill') return 'dictation-pill'
  return 'main'
}
