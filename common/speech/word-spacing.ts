/*
 * Decides where spaces belong between recognised words and joins the words by those flags.
 */
import type { TranscriptWord } from '../meeting.ts'
import { CJK_OR_WIDE } from '../scripts.ts'

const CLOSES = /^[.,!?。、！？:;)\]}」』]/

/** For recognisers that give whole words: whether a space belongs between the two. */
export function needsSpaceBefore(previous: string, word: string, isFirst: boolean): boolean {
  return (
    !isFirst &&
    !CJK_OR_WIDE.test(word.charAt(0)) &&
    !CJK_OR_WIDE.test(previous.slice(-1)) &&
    !CLOSES.test(word)
  )
}

/**
 * A missing sp still gives a space, as just false suppresses it; the first word never gets one.
 */
export function joinWords(words: readonly Pick<TranscriptWord, 'word' | 'punctuated_word' | 'sp'>[]): string {
  return words
    .map(({ word, punctuated_word, sp }, i) => (i > 0 && sp !== false ? ' ' : '') + (punctuated_word || word))
    .join('')
    .trim()
}
