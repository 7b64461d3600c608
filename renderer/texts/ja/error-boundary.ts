/*
 * Gives the Japanese screen for a display error, telling users that a running recording continues.
 */
import type { errorBoundary as English } from '../en/error-boundary.ts'

export const errorBoundary: typeof English = {
  title: 'アプリを復元しています…',
  body: '画面の表示中にエラーが発生しました。進行中の録音はそのまま続いており、ディスクに安全に保存されています。',
  hint: '再読み込みすると、画面が元に戻ります。',
  reload: '再読み込み',
}
