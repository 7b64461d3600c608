/*
 * Gives the Japanese wording for the command menu: its search field, result sections and actions.
 */
import type { command as English } from '../en/command.ts'

/**
 * `createPerson` sets `{name}` in Japanese quotation marks, which keeps a typed name apart from
 * the words around it.
 */
export const command: typeof English = {
  title: 'コマンド',
  openLabel: 'コマンドメニューを開く',
  inputPlaceholder: '人物、会議、操作を検索',
  noResults: '見つかりませんでした。',
  peopleSection: '人物',
  meetingsSection: '会議',
  actionsSection: '操作',
  createPerson: '人物「{name}」を作成',
  addToVault: '連絡先を追加',
  openHome: 'ホームを開く',
  openVault: '連絡先を開く',
  openGraph: 'グラフを開く',
  reviewDuplicates: '重複候補を確認',
  cleanUpVault: '連絡先を整理',
  rebuildVault: '会議から連絡先を再構築',
  newMeeting: '新しい会議を開始',
  importMeeting: '会議をインポート',
  addShared: '共有された会議を追加',
  openSettings: '設定を開く',
  mergeMeetings: '録音を結合',
}
