/*
 * Gives the Japanese wording for the "@" picker, which lists existing people and offers to create
 * `{name}`.
 */
import type { mention as English } from '../en/mention.ts'

export const mention: typeof English = {
  hint: '@を入力すると、人物をメンションまたは追加できます。',
  searchLabel: '人物を検索',
  existingSection: '登録済みの人物',
  createSection: '新規作成',
  createPerson: '「{name}」を作成',
  noMatches: '一致する人物はいません。',
  created: '{name}を連絡先に追加しました。',
}
