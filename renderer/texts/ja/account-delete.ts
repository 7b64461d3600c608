/*
 * Gives the Japanese wording for deleting an account, from the list of what is lost through the
 * typed confirmation to the outcome messages. The type-only import lets the compiler compare this
 * table with the English one and is erased at run time. `{email}` stays literal until the
 * displaying code fills it.
 */
import type { accountDelete as English } from '../en/account-delete.ts'

/**
 * `partial` says that another run resumes where deletion stopped, and `blockedRecording` says that
 * a running recording must be stopped first. Both texts hold only while the deletion flow works
 * that way.
 */
export const accountDelete: typeof English = {
  title: 'アカウントを削除',
  desc: 'Tavrineのアカウント、クラウドにある会議、共有リンクを完全に削除します。',
  desc_local: 'Tavrineのアカウント、会議の同期用のコピー、共有リンクを完全に削除します。',
  open: 'アカウントを削除…',
  intro: 'アカウントを削除すると、次のものが完全に失われます。',
  itemMeetings: 'アカウントにあるすべての会議（録音、文字起こし、要約、チャット）',
  itemShares: '共有リンク（すぐに開けなくなります）',
  itemMemory:
    'メモ、取引先や人の情報、チャット、音声入力の履歴、Tavrineが覚えた内容（このパソコンの分も含む）',
  itemKeys: '暗号化の鍵（Tavrineが保管している控えを含む）',
  itemSignIn: 'すべてのデバイスのサインイン状態',
  permanent: 'この操作は取り消せません。',
  localFiles: 'このパソコンに保存された会議のファイルは、自分で削除するまでTavrineのフォルダに残ります。',
  typeEmail: '確認のため「{email}」と入力してください',
  confirm: 'アカウントを完全に削除',
  deleting: 'アカウントを削除中…',
  cancel: 'キャンセル',
  blockedRecording: '先に、進行中の録音を停止してください。',

  done: 'アカウントを削除し、サインアウトしました。',
  ownsTeam:
    'あなたがオーナーのチームに、まだメンバーがいます。メンバーを削除するか、チームを他の人に引き継いでから、もう一度お試しください。',
  partial: '削除が途中で止まりました。もう一度実行すると、続きから再開します。',
  expired: 'サインインの有効期限が切れました。もう一度サインインしてからお試しください。',
  mismatch: 'このアカウントのメールアドレスではありません。',
  unavailable:
    '現在、この画面からは削除できません。サポートにご連絡いただければ、アカウントとすべてのデータを削除します。',
  error: '問題が発生しました。接続を確認して、もう一度お試しください。',
}
