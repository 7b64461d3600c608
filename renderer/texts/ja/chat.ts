/*
 * Gives the Japanese wording for the meeting chat: suggestions, empty states, the progress of a
 * search through past meetings, and errors.
 */
import type { chat as English } from '../en/chat.ts'

/**
 * Suggestions come as a short label and a full question, as with `whatDidIMiss` and
 * `whatDidIMissPrompt`; the prompt also asks for a brief answer, so edit both with the same
 * meaning in mind. `lookupMeetings` needs a `{name}`, while `lookupMeetingsAll` serves a list that
 * is not tied to a person.
 */
export const chat: typeof English = {
  chat: 'チャット',
  liveBadge: '文字起こし{n}行',
  askLive: '何でも質問',
  askMeeting: 'この会議について質問',
  messages: 'メッセージ{n}件',
  placeholder: '何でも質問してください',

  whatYouCouldSay: '発言のヒント',
  whatShouldISay: '何と言えばいい？',
  whatShouldISayPrompt: '次に何と言えばいいですか？',
  whatDidIMiss: '聞き逃したことは？',
  whatDidIMissPrompt: 'ここ数分でどんな話がありましたか？簡潔にまとめてください。',
  refresh: '候補を更新',

  emptyLive:
    '他の人が話している間に次の発言を考えたり、これまでの会話について何でも質問したりできます。まずは候補を選んでみてください。',
  emptyMeeting: 'この会議について何でも質問できます。回答には、根拠となる文字起こしの行が示されます。',
  thinking: '考え中…',

  lookupRunning: '過去の会議を調べています',
  lookupStart: '準備中',
  lookupMeetings: '{name}との会議の一覧を取得中',
  lookupMeetingsAll: '会議の一覧を取得中',
  lookupSearch: '「{q}」を検索中',
  lookupRead: '「{title}」を確認中',
  lookupCancel: '停止',
  lookupFailed: '過去の会議を最後まで調べられませんでした。',
  lookupNothing: '過去の会議には、これ以上の情報は見つかりませんでした。',
  lookupLabel: '過去の会議より',

  collapse: 'チャットを折りたたむ',
  expand: 'チャットを広げる',
  restoreSize: 'チャットを元の大きさに戻す',

  busyInline: 'ただいま混み合っています。1分ほど待ってから、Enterキーで質問をもう一度送信してください。',
  somethingWrong: '問題が発生しました',
}
