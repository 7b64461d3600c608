/*
 * Gives the Japanese wording for importing a past recording, from checking the file and speaker
 * count to completion. The `stage…` strings name the steps: reading, transcribing, separating
 * speakers, saving and summarizing.
 */
import type { fileImport as English } from '../en/file-import.ts'

export const fileImport: typeof English = {
  title: '過去の会議をインポート',
  description: '選択した音声・動画ファイルと、話者の人数を確認してから始めてください。',
  expectedSpeakers: '話者の人数',
  auto: '自動',
  fewerSpeakers: '話者を減らす',
  moreSpeakers: '話者を増やす',
  start: 'インポートを開始',
  stageDecoding: '録音を読み込み中…',
  stageTranscribing: '録音を文字起こし中…',
  stageDiarizing: '話者を分離中…',
  stageSaving: '会議を保存中…',
  stageSummarizing: '要約を作成中…',
  stageComplete: 'インポートが完了しました',
  importFailed:
    'この録音をインポートできませんでした。ファイルとインターネット接続を確認して、もう一度お試しください。',
}
