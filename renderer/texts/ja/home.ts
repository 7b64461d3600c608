/*
 * Gives the Japanese wording for the home screen: choosing recording sources, starting a meeting,
 * browsing past ones and opening a shared link. Separate empty texts cover no meetings today, none
 * from earlier days and no history at all.
 */
import type { home as English } from '../en/home.ts'

/**
 * `screenFailed` walks through the macOS permission setting, and `screenFailed_notMac` suggests
 * another screen or window instead. `speakersShortOne` and `unnamedSpeakerOne` have their 1
 * written in and take no `{n}`.
 */
export const home: typeof English = {
  systemDefault: 'システム標準',
  micLabel: 'マイク',
  screen: '画面',
  inPersonShort: '対面',
  speakersShort: '{n}人',
  speakersShortOne: '1人',
  fewerSpeakers: '話者を減らす',
  moreSpeakers: '話者を増やす',
  returnToCurrent: '進行中の会議に戻る',
  transcriptionMissing:
    '文字起こしがまだ設定されていません。会議を始める前に、サインインしてください（設定でAPIキーを追加することもできます）。',
  micNotGranted: 'マイクの使用が許可されていないため、あなたの声は録音されません。',
  grant: '許可する',
  startFailed: '会議を開始できませんでした',
  screenFailed:
    '画面を録画できませんでした。「システム設定 → プライバシーとセキュリティ → 画面収録」でTavrineをオンにしてください。そのあとTavrineを終了して開き直すと、設定が反映されます。',
  screenFailed_notMac: '画面を録画できませんでした。もう一度試すか、別の画面やウィンドウを選んでください。',
  cameraFailed:
    'カメラを使えませんでした。カメラが接続されているか、他のアプリが使っていないかを確認してください。',
  sourceGone: 'そのウィンドウはもう開いていません。別のウィンドウを選んでください。',
  searchPlaceholder: '検索',
  today: '今日',
  earlier: 'これまで',
  results: '検索結果',
  noneToday: '今日の会議はまだありません。',
  emptyEarlier: '昨日までの会議がここに表示されます。',
  emptyHistory: 'まだ何もありません。会議を始めると、ここに表示されます。',
  unnamedSpeakers: '話者名が未設定（{n}人）',
  unnamedSpeakerOne: '話者名が未設定（1人）',
  sharedDetected: '共有リンクが見つかりました',
  openShared: '開く',
  openingShared: '開いています…',
  sharedFailed: 'このリンクを開けませんでした。',
}
