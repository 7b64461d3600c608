import type { failures as English } from '../en/failures.ts'

export const failures: typeof English = {
  summary: '要約を作成できませんでした。',
  summaryAfterRename: '名前の変更を要約に反映できませんでした。',
  shareLink: '共有リンクを作成できませんでした。',
  correction: '修正を保存できませんでした。',
  translate: 'この文字起こしを翻訳できませんでした。',
  importShared: 'この会議をインポートできませんでした。',
  audioUnsupported: 'お使いのブラウザは音声の再生に対応していません。',
  videoUnsupported: 'お使いのブラウザは動画の再生に対応していません。',
}
