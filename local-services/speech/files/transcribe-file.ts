import type { Relay } from '../../relay/relay.ts'
import type { Token } from '../recognition.ts'
import { type ScriptedWords, tokensOf } from '../scripted-words.ts'
import { decodeAudio } from './decode-audio.ts'
import { recogniseLocally } from './recognise-locally.ts'
import { transcribeAtProvider } from './relayed-file.ts'

/** A path, for what may be larger than memory, or the bytes. */
export type AudioFile = string | Uint8Array

/** The words of an audio file with their speakers. Every route that takes a whole file goes through this. */
export type FileTranscriber = (audio: AudioFile, languageHints?: string[]) => Promise<Token[]>

/** A test's script comes first, then the real provider, then the recogniser on this computer. */
export function fileTranscriber(
  relay: Pick<Relay, 'speech'>,
  takeScript: () => ScriptedWords[] | undefined,
): FileTranscriber {
  return async (audio, languageHints = []) => {
    const script = takeScript()
    if (script) return tokensOf(script).map(token => ({ ...token, is_final: true }))
    if (relay.speech) return transcribeAtProvider(relay.speech, audio, languageHints)
    return recogniseLocally(await decodeAudio(audio), languageHints)
  }
}
