/*
 * Gives the Japanese wording for meetings deleted on another device. `desc` states a 30-day stay
 * before the files go, so it must match the real retention period.
 */
import type { meetingTrash as English } from '../en/meeting-trash.ts'

/**
 * `movedOne` and `movedMany` quote `title` as part of a settings path, so these three change
 * together.
 */
export const meetingTrash: typeof English = {
  title: '他のデバイスで削除した会議',
  desc: '他のパソコンで削除した会議は、このパソコンからここに移動します。それぞれ30日間保管したあと、ファイルを削除します。',
  empty: 'ここには何もありません。',
  daysLeft: '残り{n}日',
  lastDay: '今日削除されます',
  deletedOn: '削除日：{date}',
  restore: '復元',
  restoring: '復元中…',
  restored: '復元しました。会議はすべてのデバイスに戻りました。',
  failed: '復元できませんでした。接続を確認して、もう一度お試しください。',
  movedOne: '他のデバイスで削除した会議を「設定 > 他のデバイスで削除した会議」に移動しました。',
  movedMany: '他のデバイスで削除した会議{n}件を「設定 > 他のデバイスで削除した会議」に移動しました。',
}
