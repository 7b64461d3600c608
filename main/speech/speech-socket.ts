import { WebSocket } from 'ws'
import { speechRefusal } from '../accounts/speech-refusal.ts'
import { CodedError } from '../basics/requests.ts'

/** The service takes the key only with the upgrade request, not in the first message. */
export function openSpeechSocket(url: string, key: string): WebSocket {
  // compression would hold every batch back for a later turn
  return new WebSocket(url, { perMessageDeflate: false, headers: { Authorization: `Bearer ${key.trim()}` } })
}

/** Why a socket didn't open, in the user's words. Pages have their own for "unreachable". */
export function connectionFailure(error: Error): CodedError {
  const status = /^Unexpected server response: (\d+)/.exec(error.message)?.[1]
  return speechRefusal(Number(status)) ?? new CodedError('unreachable')
}
