/*
 * Leaves the Japanese review table empty, which English's type accepts.
 */
import type { review as English } from '../en/review.ts'

export const review: typeof English = {}
