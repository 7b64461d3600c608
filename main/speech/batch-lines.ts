import type { Utterance } from '../../common/meeting.ts'
import { isSpoken, parseSpeakerIndex, type SttToken, tokensToLine } from './tokens.ts'

interface BatchOptions {
  language?: string
  inPerson: boolean
  /** The id of the n-th line, from 0. */
  id: (n: number) => string
}

/** The lines of a finished recording: each lasts until somebody else speaks. */
export function groupBatchTokens(
  tokens: readonly SttToken[],
  { language = 'en', inPerson, id }: BatchOptions,
): Utterance[] {
  const turns: { speaker: number; tokens: SttToken[] }[] = []
  for (const token of tokens.filter(isSpoken)) {
    const turn = turns.at(-1)
    const speaker = parseSpeakerIndex(token.speaker, turn?.speaker ?? 0)
    if (turn?.speaker === speaker) turn.tokens.push(token)
    else turns.push({ speaker, tokens: [token] })
  }
  const context = { language, inPerson, offsetSec: 0 }
  return turns
    .map(({ speaker, tokens }) => tokensToLine(tokens, { id: '', speaker, isFinal: true }, context))
    .filter(line => line.text)
    .map((line, n) => ({ ...line, id: id(n) }))
}
