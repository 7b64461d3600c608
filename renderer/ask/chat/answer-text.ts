import { normalizeSourceCitations, withoutPassageKeys } from '../../../common/answers/citations.ts'
import type { HomeAnswer } from '../../../common/home-chat.ts'
import { recordedTexts, savedChangesText } from '../../memory/display/recorded-texts.ts'
import type { Translate } from '../../texts/language.tsx'

const OPS_FENCE = '```vault-ops'

/** What may become a citation. */
const OPEN_BRACKET = /[ \t]*[[(【［（](?:[SNI](?:\d[^\n\])】］）]*)?)?$/

/** An answer without its block of contact changes. */
export function shownAnswer(content: string): string {
  const [text = ''] = content.split(OPS_FENCE, 1)
  return text.trimEnd()
}

/** While an answer streams, its citations lead nowhere yet. They and what may become one, or that block, are held back. */
export function streamedAnswer(content: string): string {
  let text = shownAnswer(content)
  for (let length = OPS_FENCE.length - 1; length > 0; length--)
    if (text.endsWith(OPS_FENCE.slice(0, length))) text = text.slice(0, -length)
  return withoutPassageKeys(normalizeSourceCitations(text)).replace(OPEN_BRACKET, '').trimEnd()
}

/** What became of the changes that an answer proposed; null when there were none. */
export function changesNotice(
  { savedOps, refusedOps }: Pick<HomeAnswer, 'savedOps' | 'refusedOps'>,
  t: Translate,
): string | null {
  const [saved, refused] = [savedOps, refusedOps].map(ops => recordedTexts(ops, t))
  const summary = refused!.join(' · ')
  return (
    [saved!.length > 0 && savedChangesText(saved!, t), summary && t('vault.notSaved', { summary })]
      .filter(Boolean)
      .join(' — ') || null
  )
}
