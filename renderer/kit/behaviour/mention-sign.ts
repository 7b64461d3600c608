import { IN_WORD } from '../../../common/scripts.ts'

/** As a pattern: what opens the menu of people, with an input method too. In a word, it belongs to an address. */
export const MENTION_SIGN = `(?<!${IN_WORD})[@＠]`
