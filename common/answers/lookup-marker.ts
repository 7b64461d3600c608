import { isPresentMomentQuestion, matchesAny, needsMeetingHistory } from '../questions/routing.ts'

/** With this, an answer of the meeting chat asks for a lookup in the user's earlier meetings. */
export const lookupMarker = '<<LOOKUP>>'
const WRITTEN_MARKER = /[`*]{0,3}<<\s*LOOKUP\b[^<>\n]*>>[`*]{0,3}/i

/** The text to show: without the marker, also when the stream has cut it off. */
export function takeLookupMarker(answer: string): { text: string; wanted: boolean } {
  const pieces = answer.split(WRITTEN_MARKER).map(piece => piece.trim())
  const text = pieces.join('\n').replace(/<<L?O?O?K?U?P?>?$/, '')
  return { text: text.trim(), wanted: pieces.length > 1 }
}

const notFoundPatterns = [
  /\b(cuts? off|stops? before|truncated)\b/i,
  /\b(isn'?t|is not|wasn'?t|was not|aren'?t|are not) (in|mentioned|named|given|included|covered)\b/i,
  /\b(doesn'?t|does not|don'?t|do not|didn'?t|did not) (say|mention|name|give|include|show|cover|contain|specify)\b/i,
  /\b(no|not any) (record|mention|passage|excerpt|detail)s?\b/i,
  /\bI (don'?t|do not|can'?t|cannot) (see|find|have|tell)\b/i,
  /\bnot (in|from) the (notes|passages|excerpts?)\b/i,
  /\bno (previous|earlier|prior|past|other|last) (call|meeting|conversation|session)s?\b/i,
  /\b(in|from) what I (have|can see)\b/i,
  /\b(share|paste|send|upload) (its|the|that) (transcript|notes|recording)\b/i,
  /\bonly (has|have|see|includes?|covers?) (the )?(current|this)\b/i,
  /見つかりません|記録がありません|含まれていません|わかりません|分かりません|途中で切れ|前回の(会議|通話)は(ありません|見当たりません)/,
]

/**
 * `answer` is the text as received, with its marker. Models forget that, so "I can't find it" counts too when the
 * question is about earlier meetings.
 */
export function needsLookup(question: string, answer: string): boolean {
  if (isPresentMomentQuestion(question)) return false
  return (
    WRITTEN_MARKER.test(answer) || (needsMeetingHistory(question) && matchesAny(notFoundPatterns, answer))
  )
}
