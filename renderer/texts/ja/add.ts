/*
 * Gives the Japanese wording for adding a contact by text or voice. The strings follow the form
 * from input and preview to the result, with a separate set for the voice input states.
 */
import type { add as English } from '../en/add.ts'

/**
 * Known, hidden and newly created people get different messages, because a hidden person can be
 * brought back by opening the page. `whichOne` covers a name that fits several contacts and asks
 * for a full name or company to settle it.
 */
export const add: typeof English = {
  title: '連絡先を追加',
  description: '名前や詳しい情報を、文字か音声で入力してください。',
  inputLabel: '名前または詳しい情報',
  placeholder: '名前を入力、情報を貼り付け、または音声で入力',
  submit: '追加',
  adding: '追加中…',
  addDetails: '詳しい情報を追加',
  addAnother: '続けて追加',

  previewLabel: 'プレビュー',
  previewEmpty: '入力すると、何が追加されるかをここで確認できます。',
  previewPerson: '人物「{name}」を作成',
  previewDetails: 'この内容から人物と事実を抽出',

  hiddenPerson: '{name}は連絡先から外されています。ページを開くと元に戻せます。',
  knownPerson: '{name}はすでに連絡先にあります。',
  createdPerson: '{name}を連絡先に追加しました。',
  knownDetails: 'この内容はすでに連絡先にあります。',
  whichOne: '「{name}」に当てはまる連絡先が複数あります。フルネームか会社名を加えてください。',
  nothingFound: '追加できる内容が見つかりませんでした。名前または詳しい情報を入力してください。',
  failed: '追加できませんでした。',

  startVoiceInput: '音声入力を開始',
  stopVoiceInput: '音声入力を停止',
  voiceStarting: '準備中…',
  voiceRecording: '聞き取り中…',
  voiceTranscribing: '文章を準備中…',
  voiceTooShort: 'うまく聞き取れませんでした。もう少し長く、はっきり話してください。',
  voiceFailed: '文章を準備できませんでした。もう一度お試しください。',
  microphoneFailed: 'マイクを使用できませんでした。',
}
