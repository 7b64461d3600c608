import { isRecord, parseJson } from '../../common/values.ts'

const FENCED = /^\s*```[^\n`]*\n([\s\S]*?)\n?```\s*$/
const QUOTED = /^\s*["“„«](.*)["”“»]\s*$/s

/** What a model wrote, without what it wrapped around it: a fence, quotes, or the form of the request. */
export function writtenText(reply: string, given: string): string {
  const fenced = given.includes('```') ? null : FENCED.exec(reply)
  const text = fenced?.[1] ?? reply
  const form = given.trimStart().startsWith('{') ? null : parseJson(text)
  if (isRecord(form) && typeof form.text === 'string') return form.text
  const quoted = /^\s*["“„«]/.test(given) ? undefined : QUOTED.exec(text)?.[1]
  return quoted === undefined || /["“”„«»]/.test(quoted) ? text : quoted
}

/**
 * Whether a text was only tidied. An answer to a dictated question, a refusal or a translation has mostly other words,
 * and would be typed in the user's name.
 */
export function isTidied(text: string, given: string): boolean {
  const [written, spoken] = [wordsOf(text), wordsOf(given)]
  const kept = [...written].filter(word => spoken.has(word)).length
  return kept >= written.size / 2 && kept >= spoken.size / 5
}

/** Scripts without spaces count by their characters. */
function wordsOf(text: string): Set<string> {
  return new Set(
    text
      .normalize('NFKC')
      .toLowerCase()
      .match(/[\u3040-\u30ff\u3400-\u9fff]|(?:(?![\u3040-\u30ff\u3400-\u9fff])[\p{L}\p{N}])+/gu),
  )
}
