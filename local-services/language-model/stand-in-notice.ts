import { CJK } from '../../common/scripts.ts'
import { HttpError } from '../router.ts'

/** In the language of what was asked or written. */
export const inLanguageOf = (text: string, english: string, japanese: string) =>
  CJK.test(text) ? japanese : english

/** For text that a person reads as if a model had written it. `withoutStandInNotice` knows its words. */
export function withStandInNotice(text: string): string {
  const notice = inLanguageOf(
    text,
    'Simple rules wrote this. A key in Settings does better.',
    '簡易ルールで作成。キーを設定するとAIが使えます。',
  )
  return `${text.trimEnd()}\n\n(${notice})`
}

/** For what rules can't do, such as translating or rewriting. */
export function needsModel(): HttpError {
  const message = 'This needs a real language model. Enter a key in Settings under “Your own API keys”.'
  return new HttpError(501, { error: { code: 'needs_model', message } })
}
