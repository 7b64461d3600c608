import { CodedError } from '../../../basics/requests.ts'

export const HOUR_MS = 3_600_000

export class RateLimitError extends CodedError {
  constructor() {
    super('rate-limited', 'rate-limited')
  }
}
