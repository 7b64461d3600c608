/*
 * Gives the Japanese wording for naming speakers; `{name}` must survive translation unchanged.
 */
import type { roster as English } from '../en/roster.ts'

export const roster: typeof English = {
  speakerName: '話者名',
  rename: 'クリックして、この話者に名前を付ける',
  soundsLike: '{name}の声ですか？',
  soundsLikeTitle: '声から判別した名前を、この話者に付ける',
}
