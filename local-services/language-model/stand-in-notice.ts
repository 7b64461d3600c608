import { CJK } from '../../common/scripts.ts'
import { HttpError } from '../router.ts'

const NOTICE = {
  en: 'Simple rules wrote this. A key in Settings does better.',
  ja: '簡易ルールで作成。キーを設定するとAIが使えます。',
}

/** For text that a person reads as if a model had written it. */
export function withStandInNotice(text: string): string {
  return `${text.trimEnd()}\n\n(${NOTICE[CJK.test(text) ? 'ja' : 'en']})`
}

/** For what rules can't do, such as translating or rewriting. */
export function needsModel(): HttpError {
  const message = 'This needs a real language model. Enter a key in Settings under “Your own API keys”.'
  return new HttpError(501, JSON.stringify({ error: { code: 'needs_model', message } }))
}
