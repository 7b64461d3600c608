/*
 * Gives the Japanese wording for live notes: their state, their groups of points and their
 * translation.
 */
import type { notes as English } from '../en/notes.ts'

/**
 * `translationFailed` says that English is being shown, so it is true only while English is the
 * fallback. With 01:10 and 02:30, `range` reads "01:10〜02:30".
 */
export const notes: typeof English = {
  empty: '会話が進むと、ここにノートが表示されます。',
  thinking: '直近の会話を確認中…',
  fallback: 'ノートを一時的に更新できませんでした。まもなく自動で更新されます。',
  disabled: 'ライブノートはオフです。発言から抜き出した要点を表示しています。',
  retry: '再試行',
  action: 'アクション',
  actionDone: 'アクション（完了）',
  question: '質問',
  range: '{from}〜{to}',
  bucketDecisions: '主な決定事項',
  bucketActions: 'アクション項目',
  bucketQuestions: '未解決の質問',
  bucketPoints: '要点',
  unassigned: '担当者未定',
  language: 'ノートの言語',
  translating: 'ノートを翻訳中…',
  translationFailed: '言語を切り替えられませんでした。英語で表示しています。',
}
