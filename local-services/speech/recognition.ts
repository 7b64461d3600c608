/** 16,000 samples a second, 16 bits each, one lane. */
export const BYTES_PER_MS = 32

/** A piece of text as it goes over the wire. */
export interface Token {
  /** Begins with a space where a new word begins. */
  text: string
  start_ms: number
  end_ms: number
  confidence?: number
  /** Counted from "1". */
  speaker: string
  language: string
  /** A final token never changes; the others are the present guess, which the next report replaces. */
  is_final: boolean
  /** Recognised on this computer, because there is no key for a real service. */
  is_stand_in?: boolean
}

export function textOf(tokens: readonly Token[]): string {
  return tokens
    .map(token => token.text)
    .join('')
    .trim()
}

/** What a recogniser has to say after some more sound. All times count from the connection's first byte. */
export interface Heard {
  /** New final tokens, then the whole present guess. */
  tokens: Token[]
  /** How much of the sound it has dealt with. */
  heardMs: number
  /** Up to where nothing will change any more. */
  settledMs: number
}

/** Listens to one connection and reports while it does, also while nobody speaks. */
export interface Recogniser {
  feed: (sound: Buffer) => void
  /** No more sound comes. Resolves after the report with the last words. */
  finish: () => Promise<void>
  /** Ends it at once; nothing is reported any more. */
  close: () => void
}

/** The recogniser makes English words out of any language, which would fill the transcript with nonsense. */
export function expectsEnglish(languageHints: string[] | undefined): boolean {
  return !languageHints?.length || languageHints.some(code => code.startsWith('en'))
}
