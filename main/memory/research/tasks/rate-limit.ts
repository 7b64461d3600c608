/*
 * Lets callers recognise a rate limit by its class alone.
 */
import { CodedError } from '../../../basics/requests.ts'

export class RateLimitError extends CodedError {
  constructor() {
    super('rate-limited', 'rate-limited')
  }
}
