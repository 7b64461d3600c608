/*
 * Gives the Japanese wording for the contacts browser: search, sorting, list states, duplicate
 * banners and recent activity.
 */
import type { vaultBrowser as English } from '../en/vault-browser.ts'

/**
 * Both meeting-count keys hold "会議{n}件", because Japanese needs no plural form here but the
 * English type requires both. `mergeBannerOne` has its 1 written in, so only `mergeBannerMany`
 * needs `{count}`.
 */
export const vaultBrowser: typeof English = {
  searchLabel: '検索',
  searchPlaceholder: '検索、または共有リンクを貼り付け',
  filterLabel: '表示',
  filterAll: 'すべて',
  sortLabel: '並べ替え',
  sortName: '名前',
  sortLastMet: '最後に会った日',
  listView: 'リスト表示',
  graphView: 'グラフ表示',

  mergeBannerOne: '重複候補が1件あります。',
  mergeBannerMany: '重複候補が{count}件あります。',
  review: '確認',

  loading: '連絡先を読み込み中…',
  loadFailed: '連絡先を読み込めませんでした。もう一度お試しください。',
  empty: '連絡先はまだありません。',
  noResults: '検索に一致する人物や組織はありません。',
  meetingCountOne: '会議{n}件',
  meetingCount: '会議{n}件',
  hidden: '連絡先から外した相手：{n}',
  neverMet: '会議はまだありません',

  recentContext: '最近の動き',
  recentMeetings: '最近の会議',
  recentPeople: '最近更新された人物',
}
