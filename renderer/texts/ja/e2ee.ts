/*
 * Holds no Japanese text; a required key added in English would fail type checking here.
 */
import type { e2ee as English } from '../en/e2ee.ts'

export const e2ee: typeof English = {}
