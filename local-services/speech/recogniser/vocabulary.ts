import { renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

export const VOCABULARY = join(import.meta.dirname, '..', '..', '..', 'dist', 'speech-vocabulary.txt')
/** The model has some numbers more than the vocabulary has words, which stand for nothing that is said. */
const SIZE = 32_768

/** In the form in which the recogniser reads it: a piece of a word in Base64 and its number, a line each. */
export async function writeVocabulary(): Promise<void> {
  const { default: tokenizer } = await import('llama-tokenizer-js')
  const lines = Array.from({ length: SIZE }, (_, number) => {
    const piece = tokenizer.vocabById[number] ?? '?'
    const [, byte] = /^<0x(..)>$/.exec(piece) ?? []
    return `${(byte ? Buffer.from(byte, 'hex') : Buffer.from(piece)).toString('base64')} ${number}`
  })
  // half a file would silently drop words
  const unfinished = `${VOCABULARY}.${process.pid}`
  writeFileSync(unfinished, lines.join('\n'))
  renameSync(unfinished, VOCABULARY)
}
