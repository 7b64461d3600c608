/*
 * Gives the Japanese wording for a required update, including slow, stalled and failed downloads.
 */
import type { forceUpdate as English } from '../en/force-update.ts'

/**
 * `downloading` takes a percentage, while `downloadingMb` needs amounts already converted to
 * megabytes. With `{attempt}` as 2 and `{max}` as 5, `stalled` reads "2/5回目", an ordinal, so
 * attempts count from one.
 */
export const forceUpdate: typeof English = {
  title: 'アップデートが必要です',
  downloading: 'アップデートをダウンロード中… {percent}%',
  downloadingMb: 'アップデートをダウンロード中… {done} MB / {total} MB',
  ready: 'アップデート{version}をダウンロードしました。インストールできます。',
  restart: '再起動してインストール',
  tryAgain: '再試行',
  continueAnyway: 'アップデートせずに続ける',
  stalled: 'ダウンロードが止まっています。自動で再試行しています（{attempt}/{max}回目）。',
  slow: 'いつもより時間がかかっています。その間もTavrineを使えます。',
  installsOnQuit:
    'ダウンロードはバックグラウンドで続きます。次にTavrineを終了すると、アップデートがインストールされます。',
  error:
    'アップデートを自動でダウンロードできませんでした。再試行するか、手動でダウンロードしてください。当面は今のバージョンのままでも使えます。',
  openDownloadPage: 'ダウンロードページを開く',
}
