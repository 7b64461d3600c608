/*
 * Gives the Japanese wording for choosing who may open a meeting and for resetting a join link.
 * Each key under `levels` has an explanation under the same key in `desc`. `privateEmergency` is a
 * further explanation of the private level and has no label of its own.
 */
import type { meetingAccess as English } from '../en/company-meeting-access.ts'

/**
 * Filled with the `private` label, `chip` reads "公開範囲：非公開". `zeroAccess` says that only the user
 * can open the meeting whatever is chosen, and `queued` says that a saved choice applies once the
 * meeting reaches the cloud. Keep such sentences in step with the access rules they describe.
 */
export const meetingAccess: typeof English = {
  levels: {
    private: '非公開',
    people: '選んだメンバー',
    team: '自分のチーム',
    executive: '経営層のみ',
    company: '会社全体',
  },
  desc: {
    private: 'あなただけが開けます。',
    privateEmergency:
      'あなただけが開けます。緊急時には、{org} が緊急アクセスの担当者に指名した人も、理由を示せば開けます。その場合はあなたに通知され、開いたことはすべて記録されます。',
    people: 'あなたと、あなたが選んだ同僚が開けます。',
    team: '同じチームのメンバーと、全チームの会議を開ける人（既定ではオーナー、管理者、役員）が開けます。',
    executive: '{org} のオーナー、管理者、役員が開けます。',
    company: '{org} の全員が開けます。管理者にアクセスを制限されている人は除きます。',
  },
  noColleagues: '{org} には、まだ他のメンバーがいません。',
  peopleCount: '{n} 人を選択中',
  peopleOne: '1 人を選択中',
  zeroAccess:
    'ゼロアクセス暗号化を使っているため、ここで何を選んでも、会議を開けるのはあなただけです。{org} と共有するには、「設定」でゼロアクセス暗号化をオフにしてください。',
  promptTitle: 'この会議の公開範囲を選んでください',
  promptBody:
    '録音、文字起こし、要約を、{org} の誰が開けるようにするかを選びます。会議中でも終了後でも変更できます。',
  remember: 'この公開範囲を自分の既定にする',
  rememberHint: '既定の公開範囲は、新しい会議に使われます。すでに記録した会議の設定は変わりません。',
  start: '会議を開始',
  save: '保存',
  cancel: 'キャンセル',
  chip: '公開範囲：{level}',
  unknown: '確認できません',
  chipTitle: 'この会議の公開範囲',
  consentReminder: '録音することを参加者全員に伝えてください。',
  appliedNow: '保存しました。',
  queued: '保存しました。会議がクラウドに届きしだい反映されます。',
  failed: '公開範囲を保存できませんでした。もう一度お試しください。',
  needPeople: 'メンバーを 1 人以上選ぶか、非公開を選んでください。',
  resetLink: 'リンクをリセット',
  resetTitle: '参加用リンクをリセットしますか？',
  resetBody: '以前のリンクでは参加できなくなります。すでに {org} に参加している人には影響しません。',
  resetYes: 'リンクをリセット',
  resetDone: '新しいリンクができました。今後はこちらを送ってください。',
}
