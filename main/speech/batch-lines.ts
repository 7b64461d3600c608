/*
 * Turns the tokens of a recording into lines: neighbouring tokens of one speaker are gathered
 * first, then each group becomes one line through `tokensToLine`.
 */
import { setImmediate } from 'node:timers/promises'
import type { Utterance } from '../../common/meeting.ts'
import { isSpoken, parseSpeakerIndex, type SttToken, tokensToLine } from './tokens.ts'

const LINES_PER_TURN = 50

interface BatchOptions {
  language?: string
  inPerson: boolean
  /** The id of the n-th line, from 0. */
  id: (n: number) => string
}

/** The lines of a finished recording: each lasts until somebody else speaks. */
export async function groupBatchTokens(
  tokens: readonly SttToken[],
  { language = 'en', inPerson, id }: BatchOptions,
): Promise<Utterance[]> {
  const turns: { speaker: number; tokens: SttToken[] }[] = []
  for (const token of tokens.filter(isSpoken)) {
    const turn = turns.at(-1)
    const speaker = parseSpeakerIndex(token.speaker, turn?.speaker ?? 0)
    if (turn?.speaker === speaker) turn.tokens.push(token)
    else turns.push({ speaker, tokens: [token] })
  }
  const context = { language, inPerson, offsetSec: 0 }
  const lines: Utterance[] = []
  for (const [i, { speaker, tokens }] of turns.entries()) {
    // Lets other work of the process run, at groups 0, 50, 100 and so on.
    if (i % LINES_PER_TURN === 0) await setImmediate()
    const line = tokensToLine(tokens, { id: '', speaker, isFinal: true }, context)
    // Numbered by the lines kept, so a group without text leaves no hole in the ids.
    if (line.text) lines.push({ ...line, id: id(lines.length) })
  }
  return lines
}
