/*
 * Gives the Japanese banner texts for meetings with unnamed speakers and for app updates.
 */
import type { banners as English } from '../en/banners.ts'

/**
 * `obsidianClick` begins with the full stop "。", so it can directly follow `obsidianNeeds` or
 * `obsidianNeedsOne`, which end without one. `updateReadyRestart` works without a version number.
 */
export const banners: typeof English = {
  obsidianNeeds: '話者名が未設定の会議が{n}件あります',
  obsidianNeedsOne: '話者名が未設定の会議が1件あります',
  obsidianClick: '。クリックして確認・変更してください。',
  updateError: 'アップデートのエラー：{error}',
  updateAvailable: '新しいバージョン{version}があります。',
  downloading: 'アップデートをダウンロード中（{percent}%）…',
  updateReady: 'アップデート{version}の準備ができました。',
  updateReadyRestart: 'アップデートの準備ができました。Tavrineを再起動すると適用されます。',
  download: 'ダウンロード',
  restartInstall: '再起動してインストール',
  dismiss: '閉じる',
}
