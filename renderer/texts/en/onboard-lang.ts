/**
 * Asks for spoken languages as an optional hint. auto fits an empty choice and bias a choice with
 * languages in it, since bias speaks of “these languages”; both make clear that other languages
 * still work or are detected.
 */
export const onboardLang = {
  title: 'What languages do you speak?',
  subtitle: 'Optional. You can change this anytime in Settings.',
  body: 'Tavrine auto-detects the language of every meeting (60+ supported). Add the ones you usually speak to nudge accuracy a little, or just skip it.',
  auto: 'Auto-detect is on. Tavrine will figure out the language for you.',
  bias: 'Transcription will lean toward these languages (others still work).',
  skip: 'Skip',
  save: 'Save',
}
