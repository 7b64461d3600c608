/** What the sign-in pages say. A person reads them once, in the browser's language or the application's. */
const en = {
  email: 'Email',
  password: 'Password',
  newPassword: 'New password',
  continue: 'Continue',
  localNote: 'This page belongs to the local services on this computer. Nothing you type leaves it.',
  googleTitle: 'Continue with Google',
  appleTitle: 'Sign in with Apple',
  providerBody: 'Type the address to sign in with. A new one gets an account.',
  linkTitle: 'Sign in to Tavrine',
  linkBody: 'Sign in here, and the app on this computer is ready to use.',
  signIn: 'Sign in',
  createAccount: 'Create account',
  withGoogle: 'Continue with Google',
  or: 'or',
  linkDone: 'Signed in. You can go back to Tavrine.',
  openApp: 'Open Tavrine',
  resetTitle: 'Choose a new password',
  resetBody: 'Then sign in to Tavrine with it.',
  save: 'Save password',
  resetDone: 'Your new password is saved. You can go back to Tavrine.',
  refused: 'That email and password do not match.',
  taken: 'This email already has an account. Sign in instead.',
  incomplete: 'This link is incomplete or too old. Go back to Tavrine and start again.',
  otherKind: 'This email has an account that signs in another way. Go back to Tavrine and use that one.',
  locked: 'This account opens only with its recovery code. Go back to Tavrine and enter it there.',
  failed: 'That did not work. Please try again.',
}

/**
 * The type makes the compiler demand the same keys as in the English texts, so a sentence that is
 * added or renamed there has to be changed here as well. The values are plain strings in that
 * type, which leaves the wording free.
 */
const ja: typeof en = {
  email: 'メールアドレス',
  password: 'パスワード',
  newPassword: '新しいパスワード',
  continue: '続ける',
  localNote:
    'このページは、このパソコンで動くローカルサービスのものです。入力した内容は外部に送信されません。',
  googleTitle: 'Googleで続行',
  appleTitle: 'Appleでサインイン',
  providerBody:
    'サインインに使うメールアドレスを入力してください。はじめてのアドレスの場合は、アカウントを作成します。',
  linkTitle: 'Tavrineにサインイン',
  linkBody: 'ここでサインインすると、このパソコンのアプリをすぐに使い始められます。',
  signIn: 'サインイン',
  createAccount: 'アカウントを作成',
  withGoogle: 'Googleで続行',
  or: 'または',
  linkDone: 'サインインしました。Tavrineに戻ってください。',
  openApp: 'Tavrineを開く',
  resetTitle: '新しいパスワードを設定',
  resetBody: '設定したら、新しいパスワードでTavrineにサインインしてください。',
  save: 'パスワードを保存',
  resetDone: '新しいパスワードを保存しました。Tavrineに戻ってください。',
  refused: 'メールアドレスまたはパスワードが正しくありません。',
  taken: 'このメールアドレスはすでに登録されています。サインインしてください。',
  incomplete: 'このリンクは不完全か、有効期限が切れています。Tavrineに戻って、もう一度やり直してください。',
  otherKind:
    'このメールアドレスは別の方法で登録されています。Tavrineに戻って、その方法でサインインしてください。',
  locked: 'このアカウントのロックを解除するにはリカバリーコードが必要です。Tavrineに戻って入力してください。',
  failed: '問題が発生しました。もう一度お試しください。',
}

/**
 * The keys are the two answers of languageOf, and page looks its texts up by them; another
 * language needs a change in both places. The sentences go into the HTML as they stand, without
 * escaping, so a text with < or & in it would be read as markup.
 */
export const pageTexts = { en, ja }
/**
 * Taken from the English texts, which makes them the list of what a page can say: a function that
 * builds a page gets an object of this type and need not know the language.
 */
export type PageTexts = typeof en
