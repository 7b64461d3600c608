/*
 * Folds a flat list of recognised tokens into lines, each taking its speaker and language from its
 * first token and its end from its last.
 */
import { type Token, textOf } from '../recognition.ts'

const LONG_PAUSE_MS = 2000

export interface SpokenLine {
  /** From 0. */
  speaker: number
  /** In seconds. */
  start: number
  end: number
  transcript: string
  language: string
  /**
   * The mean over the line's tokens. One without a confidence counts as 0: 0.9 and none give 0.45.
   */
  confidence: number
  isStandIn?: boolean
}

/** A line lasts until somebody else speaks or its speaker pauses for long. */
export function linesOf(tokens: readonly Token[]): SpokenLine[] {
  // A gap of exactly 2000 ms already begins a new turn.
  const turns: Token[][] = []
  for (const token of tokens) {
    const turn = turns.at(-1)
    const last = turn?.at(-1)
    if (turn && last && last.speaker === token.speaker && token.start_ms - last.end_ms < LONG_PAUSE_MS)
      turn.push(token)
    else turns.push([token])
  }
  return turns.map(turn => ({
    speaker: Math.max(0, Number(turn[0]!.speaker) - 1 || 0),
    start: turn[0]!.start_ms / 1000,
    end: turn.at(-1)!.end_ms / 1000,
    transcript: textOf(turn),
    language: turn[0]!.language,
    confidence: turn.reduce((sum, token) => sum + (token.confidence ?? 0), 0) / turn.length,
    isStandIn: turn[0]!.is_stand_in,
  }))
}
