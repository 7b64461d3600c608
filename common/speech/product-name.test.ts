/*
 * Checks that misheard kana and Latin spellings become the product's name, while those inside
 * addresses, handles, file names or longer words stay as they are.
 */
import { expect, test } from 'vitest'
import { normalizeProductName } from './product-name.ts'

test.each([
  ['タヴリーンで録音', 'Tavrineで録音'],
  ['たぶりーんとタヴリムー', 'TavrineとTavrine'],
  ['tavriniを開いて、TAVRINEE!', 'Tavrineを開いて、Tavrine!'],
  ['Open Tavriny.', 'Open Tavrine.'],
  ['ask@tavrini.example or tavrini.example', 'ask@tavrini.example or tavrini.example'],
  [
    'tavriny@example.com, /tavriny, tavriny-2.zip, Tavrinis',
    'tavriny@example.com, /tavriny, tavriny-2.zip, Tavrinis',
  ],
])('%s', (heard, written) => {
  expect(normalizeProductName(heard)).toBe(written)
})
