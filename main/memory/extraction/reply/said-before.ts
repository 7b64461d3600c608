import { parseLlmJson } from '../../../../common/language-model/model-json.ts'
import { isRecord, listOf } from '../../../../common/values.ts'
import { type ExtractedItem, isOff, normalizePartialDate, verifiedEvidence } from './parse-reply.ts'
import type { ExtractionWindow } from './windows.ts'

/** What a later window of the same meeting says of an item that an earlier one held. */
interface ItemChange {
  item: ExtractedItem
  /** The new date of a promise; null when it is done, settled or was taken back. */
  due: string | null
}

/** Reads the "earlier" list, in which `items` are called P1, P2… Like all else, it needs a true quote. */
export function readItemChanges(
  text: string,
  items: readonly ExtractedItem[],
  window: Pick<ExtractionWindow, 'utterances'>,
): ItemChange[] {
  return listOf(parseLlmJson(text)?.earlier)
    .filter(isRecord)
    .flatMap(entry => {
      const { promise: key, now, due: written } = entry
      const item = items[Number(/^P(\d+)$/i.exec(String(key).trim())?.[1]) - 1]
      const due = normalizePartialDate(written)
      const isOver = isOff(now) || now === 'done'
      if (!item || (!isOver && !due) || verifiedEvidence(entry.evidence ?? entry, window).length === 0)
        return []
      return [{ item, due: isOver ? null : due }]
    })
}

export function withItemChanges(
  items: readonly ExtractedItem[],
  changes: readonly ItemChange[],
): ExtractedItem[] {
  return items.flatMap(item => {
    const change = changes.findLast(other => other.item === item)
    if (!change) return item
    return change.due ? { ...item, due: change.due } : []
  })
}
