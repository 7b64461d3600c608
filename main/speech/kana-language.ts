import type { Utterance } from '../../common/meeting.ts'

const KANA = /[\u3041-\u3096\u309d-\u309f\u30a1-\u30fa\u30fd-\u30ff\u31f0-\u31ff\uff66-\uff9d]/

/** Short Japanese lines are often taken for Chinese, which has no kana. */
export function fixChineseKana(line: Utterance): Utterance {
  if (!isChinese(line.language) || !KANA.test(line.text)) return line
  const words = line.words.map(word => (isChinese(word.language) ? { ...word, language: 'ja' } : word))
  return { ...line, language: 'ja', words }
}

function isChinese(language: string): boolean {
  return /^zh\b/i.test(language)
}
