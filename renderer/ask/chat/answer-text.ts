import type { HomeAnswer } from '../../../common/home-chat.ts'
import { recordedTexts } from '../../memory/display/recorded-texts.ts'
import type { Translate } from '../../texts/language.tsx'

const OPS_FENCE = '```vault-ops'
const NAMED_CHANGES = 3

/** An answer without its block of contact changes. While it streams, what may become that block is held back too. */
export function shownAnswer(content: string, streaming = false): string {
  const [text = ''] = content.split(OPS_FENCE, 1)
  for (let length = streaming ? OPS_FENCE.length - 1 : 0; length > 0; length--) {
    if (text.endsWith(OPS_FENCE.slice(0, length))) return text.slice(0, -length).trimEnd()
  }
  return text.trimEnd()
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

export function savedChangesText(changes: readonly string[], t: Translate): string {
  const summary = changes.slice(0, NAMED_CHANGES).join(' · ')
  const n = changes.length - NAMED_CHANGES
  return t(n > 0 ? 'vault.savedToVaultMore' : 'vault.savedToVault', { summary, n })
}
