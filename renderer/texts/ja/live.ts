import type { live as English } from '../en/live.ts'

export const live: typeof English = {
  title: 'Tavrine Live',
  desc: 'お使いのAIアシスタントが会議をその場で追いかけ、助言してくれます。Web上のTavrineの設定でオンにしてから、アシスタントを一度だけ接続してください。',
  on: 'Tavrine Live：オン',
  off: 'Tavrine Live：オフ',
  paused: 'Tavrine Live：一時停止中（オフライン）',
  checking: '確認中…',
  guide: 'アシスタントの接続方法',
  openSettings: 'Webで設定を開く',
}
