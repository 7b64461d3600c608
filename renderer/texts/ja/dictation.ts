/*
 * Exports an empty Japanese table, which type-checks only while English requires no keys.
 */
import type { dictation as English } from '../en/dictation.ts'

export const dictation: typeof English = {}
