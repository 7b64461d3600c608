/*
 * Words a meeting's title for the interface language at the time of the call.
 */
import { titleIn } from '../../common/meeting-title.ts'
import { currentLanguage } from './translate.ts'

export function shownTitle(title: string | null | undefined): string {
  return titleIn(currentLanguage(), title)
}
