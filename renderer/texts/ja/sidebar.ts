/*
 * Gives the Japanese sidebar wording for starting, importing, filtering and merging meetings.
 */
import type { sidebar as English } from '../en/sidebar.ts'

/**
 * `needNames` and `needNamesOne` differ only in the number, but the English type requires both
 * keys. With `{done}` as 2 and `{total}` as 5, `merging` reads "結合中… パート 2/5". `mergedSilentBody`
 * asks the user to keep the originals, because the merged meeting is silent where a recording
 * could not be read.
 */
export const sidebar: typeof English = {
  newMeeting: '新しい会議',
  importMeeting: '会議をインポート',
  importing: 'インポート中…',
  addShared: '共有リンクから追加',
  addSharedHint: '共有リンクを貼り付けてください',
  addSharedPlaceholder: '{webBase}/m/…',
  filterAll: 'すべて',
  filterRecorded: '録音',
  filterUploaded: 'インポート',
  uploaded: 'インポート',
  needNames: '話者名が未設定：{n}件',
  needNamesOne: '話者名が未設定：1件',
  noMatch: '条件に合う会議はありません。',
  mergeCount: '{n}件を1つに結合',
  mergeConfirmTitle: '1つの会議に結合しますか？',
  mergeConfirmBody:
    '選択した{n}件の録音を時刻順につなげて、新しい会議を1つ作ります。音声も文字起こしもひと続きになります。元の会議はそのまま残ります。',
  mergeGo: '結合',
  merging: '結合中… パート {done}/{total}',
  mergingStart: '結合中…',
  mergedSilent: '結合しましたが、一部の音声がありません',
  mergedSilentBody:
    '次の会議の録音は読み込めなかったため、新しい会議ではその部分が無音になっています：{titles}。音声を失わないよう、元の会議は削除しないでください。',
  openMerged: '新しい会議を開く',
  mergeFailed:
    '会議を結合できませんでした。どの会議にも録音が残っていることを確認して、もう一度お試しください。',
}
