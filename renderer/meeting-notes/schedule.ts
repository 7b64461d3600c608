/*
 * Decides when live meeting notes are due for another update, from elapsed time, the number of new
 * words and the outcome of earlier updates. The word count it expects can come from the second
 * function, which handles scripts with and without spaces.
 */
import { CJK } from '../../common/scripts.ts'

const LIVE_NOTES_SCHEDULE = {
  FIRST_MIN_SEC: 45,
  FIRST_MIN_WORDS: 70,
  EMPTY_RETRY_SEC: 40,
  EMPTY_RETRY_WORDS: 40,
  EVERY_SEC: 120,
  MIN_NEW_WORDS: 90,
  BURST_WORDS: 450,
  BURST_MIN_GAP_SEC: 30,
  RETRY_BASE_SEC: 60,
  RETRY_MAX_SEC: 300,
}

interface ScheduleInput {
  elapsedSec: number
  sinceLastUpdateSec: number
  newWords: number
  updatesDone: number
  paused: boolean
  /** In a row. */
  failures: number
  noteEmpty: boolean
}

export function shouldUpdateLiveNotes(input: ScheduleInput): boolean {
  const { elapsedSec, sinceLastUpdateSec: since, newWords, failures } = input
  const rule = LIVE_NOTES_SCHEDULE
  if (input.paused) return false
  // The wait after failures doubles from 60 s to 120 and 240, then stays at 300 from the fourth
  // on, whatever the other rules say.
  if (failures > 0)
    return newWords > 0 && since >= Math.min(rule.RETRY_BASE_SEC * 2 ** (failures - 1), rule.RETRY_MAX_SEC)
  if (input.updatesDone === 0) return elapsedSec >= rule.FIRST_MIN_SEC && newWords >= rule.FIRST_MIN_WORDS
  if (input.noteEmpty) return since >= rule.EMPTY_RETRY_SEC && newWords >= rule.EMPTY_RETRY_WORDS
  if (newWords >= rule.BURST_WORDS) return since >= rule.BURST_MIN_GAP_SEC
  return since >= rule.EVERY_SEC && newWords >= rule.MIN_NEW_WORDS
}

const EACH_CJK = new RegExp(CJK, 'g')

/** In scripts without spaces, two characters count as a word. */
export function countSpokenWords(text: string): number {
  // The counted characters are then replaced by spaces, so none is counted twice: four of them
  // beside two spaced words give 2 + 2 = 4.
  const characters = text.match(EACH_CJK)?.length ?? 0
  return Math.round(characters / 2) + (text.replace(EACH_CJK, ' ').match(/\S+/g)?.length ?? 0)
}
