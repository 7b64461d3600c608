/*
 * Gives the Japanese wording for connecting an AI assistant to live meetings and for showing
 * whether that is on, off or paused. The `_local` variants say that a backend is needed and point
 * to settings opened in the browser.
 */
import type { live as English } from '../en/live.ts'

export const live: typeof English = {
  title: 'Tavrine Live',
  desc: 'お使いのAIアシスタントが会議の進行をその場で追い、助言します。ウェブ版Tavrineの設定でオンにしてから、アシスタントを一度だけ接続してください。',
  desc_local:
    'お使いのAIアシスタントを接続するにはバックエンドが必要です。それまでは、ブラウザで開く設定ページでオフにしてください。',
  on: 'Tavrine Live：オン',
  off: 'Tavrine Live：オフ',
  paused: 'Tavrine Live：一時停止中（オフライン）',
  checking: '確認中…',
  guide: 'アシスタントの接続方法',
  openSettings: 'ウェブで設定を開く',
  openSettings_local: 'ブラウザで設定を開く',
}
