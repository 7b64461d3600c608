import type { TranscriptWord } from '../meeting.ts'

const CJK = /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af\uff00-\uffef]/
const CLOSES = /^[.,!?。、！？:;)\]}」』]/

/** For recognisers that give whole words: whether a space belongs between the two. */
export function needsSpaceBefore(previous: string, word: string, isFirst: boolean): boolean {
  return !isFirst && !CJK.test(word.charAt(0)) && !CJK.test(previous.slice(-1)) && !CLOSES.test(word)
}

export function joinWords(words: readonly Pick<TranscriptWord, 'word' | 'punctuated_word' | 'sp'>[]): string {
  return words
    .map(({ word, punctuated_word, sp }, i) => (i > 0 && sp !== false ? ' ' : '') + (punctuated_word || word))
    .join('')
    .trim()
}
