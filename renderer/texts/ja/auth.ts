/*
 * Gives the Japanese wording for signing in, signing up, resetting a password and handing the
 * sign-in over to the browser. The handoff strings run from waiting to finishing, with separate
 * texts for an expired link, a failure and a browser approval for a different account. Keys ending
 * in `_local` reword statements about mail and syncing for a trial that has no server.
 */
import type { auth as English } from '../en/auth.ts'

/**
 * Several messages quote other labels word for word: `invalidCredentials` quotes
 * `continueWithGoogle`, `handoffExpired` quotes `signInWithBrowser`, and `enterEmailFirst` quotes
 * `forgotPassword`. Change a label and its quotations together, or users are sent to a button they
 * cannot find. Some also say "above", which ties them to the layout.
 */
export const auth: typeof English = {
  signInTitle: 'アカウントにサインイン',
  signUpTitle: '無料アカウントを作成',
  email: 'メールアドレス',
  password: 'パスワード',
  signIn: 'サインイン',
  createAccount: 'アカウントを作成',
  forgotPassword: 'パスワードをお忘れですか？',
  noAccount: 'はじめての方は、無料でアカウントを作成',
  haveAccount: 'アカウントをお持ちの方は、サインイン',
  continueWithGoogle: 'Googleで続行',
  continueWithApple: 'Appleでサインイン',
  openingBrowser: 'ブラウザを開いています…',
  signInWithBrowser: 'ブラウザでサインイン',
  signInWithBrowserSub: 'いつものブラウザでサインインすると、このアプリをすぐに使い始められます。',
  handoffWaiting: 'ブラウザで手続きを完了してください。この画面は自動で切り替わります。',
  handoffOr: 'または',
  handoffExpired:
    'サインイン用リンクの有効期限が切れました。「ブラウザでサインイン」を押して、もう一度お試しください。',
  handoffFailed: 'サインインが完了しませんでした。もう一度お試しください。',
  handoffFinishing: 'サインイン中…',
  ended:
    'このパソコンではサインアウトされました。パスワードが変更された可能性があります。もう一度サインインしてください。',
  handoffSwitchTitle: '{email}でサインインし直しますか？',
  handoffSwitchBody:
    'このアプリは別のアカウントでサインインしています。ブラウザで承認されたのは{email}です。',
  handoffSwitchYes: '{email}でサインイン',
  handoffSwitchNo: 'キャンセル',
  resetSent: 'パスワードを再設定するためのリンクをメールで送りました。ご確認ください。',
  resetSent_local:
    'このアドレスのアカウントがあれば、新しいパスワードを設定するページがブラウザで開きます。メールは送信されません。',
  enterEmailFirst:
    '先に上の欄にメールアドレスを入力してから、「パスワードをお忘れですか？」を押してください。',
  resetFailed: '再設定用のメールを送れませんでした。もう一度お試しください。',
  resetFailed_local: '新しいパスワードを設定するページを開けませんでした。もう一度お試しください。',
  genericError: '問題が発生しました。もう一度お試しください。',
  invalidCredentials:
    'メールアドレスまたはパスワードが正しくありません。Googleで登録した場合は、上の「Googleで続行」を押してください。',
  alreadyRegistered:
    'このメールアドレスはすでに登録されています。サインインするか、Googleで登録した場合は上の「Googleで続行」を押してください。',
  invalidEmail: 'メールアドレスの形式が正しくありません。',
  footer1: '会議（文字起こし、要約、チャット）はアカウントに同期されます。',
  footer1_local: 'サーバーなしの試用です。アカウントはこのパソコンの中だけに作られます。',
  footer2: '録音は暗号化してアップロードされます。画面録画は、共有しない限りこのデバイスの外に出ません。',
  footer2_local: 'メールアドレスは何でもかまいません。メールが送られることはありません。',
}
