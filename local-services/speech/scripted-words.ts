import { json, type Route, routesOf } from '../router.ts'
import { BYTES_PER_MS, type Heard, type Recogniser, type Token } from './recognition.ts'

/** What a test lets somebody say, whatever the sound holds. */
export interface ScriptedWords {
  /** One word or several, which share the time evenly. */
  text: string
  /** On the connection's own clock; by default when the words before it end. */
  startMs?: number
  endMs?: number
  /** Counted from "1". */
  speaker?: string
  language?: string
}

const MS_PER_WORD = 300
/** A word is a guess for as long as this after it was spoken. */
const UNSETTLED_MS = 500

type Engine = 'main' | 'backup' | 'file'

export function scriptedWords(): { take: (engine: Engine) => ScriptedWords[] | undefined; routes: Route[] } {
  const waiting: Record<Engine, ScriptedWords[][]> = { main: [], backup: [], file: [] }
  return {
    take: engine => waiting[engine].shift(),
    routes: routesOf({
      'POST /control/speech-scripts': async (request, { url }) => {
        const asked = url.searchParams.get('engine')
        const engine = asked === 'backup' || asked === 'file' ? asked : 'main'
        waiting[engine].push((await request.json()) as ScriptedWords[])
        return json({})
      },
    }),
  }
}

/** Each word leaves when as much sound has come in as it takes to have said it. */
export function playScript(script: ScriptedWords[], report: (heard: Heard) => void): Recogniser {
  const tokens = tokensOf(script)
  let heardMs = 0

  function emitTokens(settledMs: number): void {
    const settled = tokens.findIndex(token => token.end_ms > settledMs)
    const finals = tokens.splice(0, settled < 0 ? tokens.length : settled)
    const guess = tokens.filter(token => token.end_ms <= heardMs)
    report({
      tokens: [...finals.map(token => ({ ...token, is_final: true })), ...guess],
      heardMs,
      settledMs: guess[0]?.start_ms ?? heardMs,
    })
  }

  return {
    feed: sound => {
      heardMs += sound.length / BYTES_PER_MS
      emitTokens(heardMs - UNSETTLED_MS)
    },
    finish: async () => emitTokens(heardMs),
    close: () => {},
  }
}

export function tokensOf(script: ScriptedWords[]): Token[] {
  let clock = 0
  return script.flatMap(({ text, startMs = clock, endMs, speaker = '1', language = 'en' }) => {
    const words = text.trim().split(/\s+/)
    const lengthMs = endMs === undefined ? MS_PER_WORD : (endMs - startMs) / words.length
    clock = startMs + lengthMs * words.length
    return words.map((word, i) => ({
      text: /^[\u3040-\u9fff]/.test(word) ? word : ` ${word}`,
      start_ms: startMs + lengthMs * i,
      end_ms: startMs + lengthMs * (i + 1),
      confidence: 1,
      speaker,
      language,
      is_final: false,
    }))
  })
}
