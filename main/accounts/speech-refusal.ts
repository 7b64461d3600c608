import { CodedError } from '../basics/requests.ts'
import { mainText } from '../texts/main-text.ts'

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
