/*
 * Groups texts into requests that an embedding service can take, and tells a real summary from one
 * that is blank or still being written.
 */
import { hasSummaryPlaceholder } from '../../../common/summary/summary-placeholder.ts'

/**
 * The two lists run in parallel: the vector answered for an input belongs to the item at the same
 * index.
 */
interface EmbeddingBatch<Item> {
  items: Item[]
  inputs: string[]
}

/** Records with a blank text are left out. */
export function embeddingBatches<Item>(
  records: readonly Item[],
  textOf: (record: Item) => string,
  mostInputs = 96,
  inputCharacters = 8_000,
  batchCharacters = 300_000,
): EmbeddingBatch<Item>[] {
  const batches: EmbeddingBatch<Item>[] = []
  let total = 0
  for (const record of records) {
    const input = textOf(record).slice(0, inputCharacters)
    if (!input.trim()) continue
    let batch = batches.at(-1)
    // Characters are counted after the cut, so an overlong text uses up no more than
    // inputCharacters of its batch.
    if (!batch || batch.inputs.length >= mostInputs || total + input.length > batchCharacters) {
      batch = { items: [], inputs: [] }
      batches.push(batch)
      total = 0
    }
    batch.items.push(record)
    batch.inputs.push(input)
    total += input.length
  }
  return batches
}

/** What stands in a summary's place while it is being written. */
export function isPlaceholderSummary(summary: string | null | undefined): boolean {
  const text = summary?.trim() ?? ''
  return !text || /^_?generating summary|^_.*\.\.\._$/is.test(text) || hasSummaryPlaceholder(text)
}
