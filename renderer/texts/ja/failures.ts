/*
 * Gives the Japanese wording for failed actions and for their causes. Strings such as `save` say
 * what failed, while `speakersWorse` and `correctedMeanwhile` end in "ためです" (it is because) and
 * give only a reason. Those two need a sentence before them, such as `newTranscript`, to make
 * sense.
 */
import type { failures as English } from '../en/failures.ts'

/**
 * `removeLink` adds that the link can still be opened, because a failed removal leaves it working.
 * `roughTranscript`, `modelKeyRefused` and `modelNeeded` send the user to the settings section
 * "自分のAPIキー", so all three must follow if that heading is renamed.
 */
export const failures: typeof English = {
  load: '読み込めませんでした。',
  save: '変更を保存できませんでした。',
  retry: '再試行',
  summary: '要約を作成できませんでした。',
  summaryAfterRename: '名前の変更を要約に反映できませんでした。',
  shareLink: '共有リンクを作成できませんでした。',
  removeLink: 'リンクを削除できなかったため、まだ開ける状態です。もう一度お試しください。',
  newTranscript: '新しい文字起こしは保存されませんでした。',
  forgetVoice: 'この声を削除できませんでした。',
  correction: '修正を保存できませんでした。',
  speakersWorse: '今の文字起こしより話者の数が少ないか、1人の発言が大幅に増えているためです。',
  roughTranscript:
    '音声認識サービスのキーがないため、このコンピューターでの認識で作成されたもので、誤りが多くなります。より正確な文字起こしには、設定の「自分のAPIキー」にキーを入力してください。',
  correctedMeanwhile: '作成中に修正された行があり、置き換えるとその修正が失われるためです。',
  modelIncomplete:
    'AIモデルのサービスから完全な回答が得られませんでした。しばらくしてからもう一度お試しください。',
  modelRefused: 'AIモデルのサービスがリクエストを受け付けませんでした。',
  modelLimit: 'このアカウントで使えるAIモデルの利用枠を使い切りました。',
  modelKeyRefused:
    'AIモデルのサービスがキーを受け付けませんでした。設定の「自分のAPIキー」を確認してください。',
  modelNoCredit: 'AIモデルのサービスのアカウントに残高がありません。',
  modelUnknown: '指定されたモデルはAIモデルのサービスにありません。',
  modelNeeded: 'この機能には本物のAIモデルが必要です。設定の「自分のAPIキー」にキーを入力してください。',
  diskFull: 'ディスクの空き容量がありません。',
  folderRefused: 'フォルダに書き込めません。',
  deleteMeeting: 'この会議を削除できませんでした。',
  download: '録音のコピーを保存できませんでした。',
  translate: 'この文字起こしを翻訳できませんでした。',
  importShared: 'この会議をインポートできませんでした。',
  audioUnsupported:
    'この録音はここでは再生できません。対応していない形式か、ファイルが壊れています。ダウンロードすると、ほかのアプリで再生できることがあります。',
  videoUnsupported: 'お使いのブラウザは動画の再生に対応していません。',
}
