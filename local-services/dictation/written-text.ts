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
