import { WebSocket } from 'ws'
import { CodedError } from '../basics/requests.ts'
import { mainText } from '../texts/main-text.ts'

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

/** As our backend passes it on, whose own 401 is about the sign-in. */
export function relayedRefusal(status: number, body = ''): Error | null {
  return status === 401 && body.includes('"unauthorized"')
    ? new Error(mainText('errors.signInEnded'))
    : speechRefusal(status)
}

/** For what the user has to put right. */
export function speechRefusal(status: number | undefined): CodedError | null {
  if (status === 401 || status === 403)
    return new CodedError('stt_key_refused', mainText('errors.speechKeyRefused'))
  return status === 402 ? new CodedError('stt_no_credit', mainText('errors.speechNoCredit')) : null
}
