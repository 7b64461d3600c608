export const onboardLang = {
  title: 'What languages do you speak?',
  subtitle: 'Optional. You can change this anytime in Settings.',
  body: 'Tavrine auto-detects the language of every meeting (60+ supported). Add the ones you usually speak to nudge accuracy a little, or just skip it.',
  body_local:
    'Without a speech key, Tavrine understands only English. With one, it detects the language of every meeting (60+ supported), and the languages you add here nudge accuracy a little.',
  auto: 'Auto-detect is on. Tavrine will figure out the language for you.',
  auto_local: 'Nothing chosen. With a speech key, Tavrine will figure out the language for you.',
  bias: 'Transcription will lean toward these languages (others still work).',
  bias_local: 'With a speech key, transcription will lean toward these languages (others still work).',
  skip: 'Skip',
  save: 'Save',
}
