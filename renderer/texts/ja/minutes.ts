/*
 * Keeps the Japanese minutes table empty, as its English type permits.
 */
import type { minutes as English } from '../en/minutes.ts'

export const minutes: typeof English = {}
