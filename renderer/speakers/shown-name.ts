import { labelIn } from '../../common/speakers/speaker-labels.ts'
import { currentLanguage } from '../texts/translate.ts'

/** The files name people that have no name yet in English; the screen does it in the user's language. */
export function shownName(label: string): string {
  return labelIn(currentLanguage(), label)
}
