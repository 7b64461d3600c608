/** The cosine similarity from which two voices count as one. Japanese voices lie closer together in the model. */
const SPEAKER_MATCH_THRESHOLDS = {
  'merge-cross-chunk': { ja: 0.7, en: 0.65, other: 0.68 },
  'enrollment-match': { ja: 0.55, en: 0.5, other: 0.53 },
}

export function matchThreshold(purpose: keyof typeof SPEAKER_MATCH_THRESHOLDS, language: string): number {
  return SPEAKER_MATCH_THRESHOLDS[purpose][languageClass(language)]
}

function languageClass(code: string): 'ja' | 'en' | 'other' {
  const start = code.slice(0, 2).toLowerCase()
  return start === 'ja' || start === 'en' ? start : 'other'
}
