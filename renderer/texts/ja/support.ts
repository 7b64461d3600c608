/*
 * Gives the Japanese wording for the support form, from the kind of request to the sent or failed
 * message. `SUPPORT_ADDRESS` is a real run-time import and is built into `errorGeneric` when the
 * module loads. `{email}` in `sentBody` remains a token, since the reply address is known only
 * once the user has entered it.
 */
import { SUPPORT_ADDRESS } from '../../../common/product.ts'
import type { support as English } from '../en/support.ts'

/**
 * `contextNote` tells the user that the app version and operating system details are attached, so
 * it has to change whenever the attached data does.
 */
export const support: typeof English = {
  trigger: 'お困りですか？',
  title: 'どのようなご用件ですか？',
  intro: 'Tavrineのサポートに直接届きます。すべてのメッセージに目を通しています。',
  kindLabel: 'お問い合わせの種類',
  kindQuestion: '質問',
  kindBug: '不具合',
  kindBilling: '料金・プラン',
  kindFeature: '機能の要望',
  kindOther: 'その他',
  subjectLabel: '件名',
  subjectPlaceholder: '内容をひとことで',
  messageLabel: 'メッセージ',
  messagePlaceholder: '何が起きたか、何をしようとしていたかをお書きください。',
  emailLabel: '返信先',
  emailHint: 'このアドレスに返信します。',
  contextNote: '問題を再現できるように、アプリのバージョンとOSの情報が添付されます。',
  send: '送信',
  sending: '送信中…',
  sentTitle: 'お問い合わせを受け付けました',
  sentBody: 'メッセージが届きました。{email}に返信しますので、お待ちください。',
  close: '閉じる',
  errorEmpty: 'メッセージを入力してください。',
  errorGeneric: `メッセージを送信できませんでした。もう一度お試しいただくか、サポート（${SUPPORT_ADDRESS}）までご連絡ください。`,
}
