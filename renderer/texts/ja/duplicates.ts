/*
 * Gives the Japanese wording for reviewing possible duplicate contacts, merging them or marking
 * them as different. The top level speaks of people, with the counter "2人". `others` rewords part
 * of it with neutral terms such as "2件" for entries that are not people.
 */
import type { duplicates as English } from '../en/duplicates.ts'

/**
 * `others` has no `merging` or `mergeUndone`, among others, so those texts come only from the top
 * level. Token order differs too: with name A and details B, `person` gives "BのA" at the top level
 * and "A（B）" in `others`.
 */
export const duplicates: typeof English = {
  reviewTitle: '重複候補を確認',
  possibleMatch: '重複候補',
  pairQuestion: '{intoName}と{fromName}は同じ人物ですか？',
  person: '{details}の{name}',
  reasonSameName: '同じ名前です。',
  reasonNickname: '同じ名前の別の呼び方かもしれません。',
  reasonNamePrefix: '一方の名前が、もう一方を短くしたものかもしれません。',
  reasonSameOrganization: '2人とも{organization}とつながりがあります。',
  reasonDifferentOrganizations: '2人はそれぞれ別の組織とつながりがあります。',

  mergeTitle: '2人の連絡先を統合しますか？',
  mergeDescription: '{intoName}を残し、{fromName}の情報をまとめます。この操作は元に戻せます。',
  keepPerson: '{name}を残す',
  merge: '連絡先を統合',
  merging: '統合中…',
  merged: '{fromName}を{intoName}にまとめました。',
  mergeFailed: '2人の連絡先を統合できませんでした。もう一度お試しください。',
  mergeUndone: '統合を元に戻しました。',

  notDuplicate: '重複ではない',
  notDuplicateDescription: '今後の重複確認でこの候補を表示しません。',
  markedNotDuplicate: 'この候補は今後表示されません。',
  matchRestored: 'この候補を再び表示します。',
  notDuplicateFailed: 'この選択を保存できませんでした。もう一度お試しください。',

  others: {
    pairQuestion: '{intoName}と{fromName}は同じものですか？',
    person: '{name}（{details}）',
    reasonSameOrganization: 'どちらも{organization}とつながりがあります。',
    reasonDifferentOrganizations: 'それぞれ別の組織とつながりがあります。',
    mergeTitle: 'この2件を統合しますか？',
    merge: '2件を統合',
    mergeFailed: '2件を統合できませんでした。もう一度お試しください。',
  },
}
