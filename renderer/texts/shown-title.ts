import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { isUntitledTitle } from '../../common/meeting-title.ts'
import type { Translate } from './language.tsx'

export function shownTitle(meeting: Pick<MeetingIndexEntry, 'title'>, t: Translate): string {
  return isUntitledTitle(meeting.title) ? t('listItem.untitled') : meeting.title
}
