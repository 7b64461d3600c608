import { parseLlmJson } from '../../../../common/language-model/model-json.ts'
import { isRecord, listOf } from '../../../../common/values.ts'
import { isOff, normalizePartialDate, verifiedEvidence } from './parse-reply.ts'
import type { ExtractedItem } from './reply.ts'
import type { ExtractionWindow } from './windows.ts'

/** What a later window of the same meeting says of a promise that an earlier one held. */
interface PromiseChange {
  promise: ExtractedItem
  /** Its new date; null when it is done or was taken back. */
  due: string | null
}

/** Reads the "earlier" list, in which `promises` are called P1, P2… Like all else, it needs a true quote. */
export function readPromiseChanges(
  text: string,
  promises: readonly ExtractedItem[],
  window: Pick<ExtractionWindow, 'utterances'>,
): PromiseChange[] {
  return listOf(parseLlmJson(text)?.earlier)
    .filter(isRecord)
    .flatMap(({ promise: key, now, due: written, evidence }) => {
      const promise = promises[Number(/^P(\d+)$/i.exec(String(key).trim())?.[1]) - 1]
      const due = normalizePartialDate(written)
      const isOver = isOff(now) || now === 'done'
      if (!promise || (!isOver && !due) || verifiedEvidence(evidence, window).length === 0) return []
      return [{ promise, due: isOver ? null : due }]
    })
}

export function withPromiseChanges(
  items: readonly ExtractedItem[],
  changes: readonly PromiseChange[],
): ExtractedItem[] {
  return items.flatMap(item => {
    const change = changes.findLast(({ promise }) => promise === item)
    if (!change) return item
    return change.due ? { ...item, due: change.due } : []
  })
}
