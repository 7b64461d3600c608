/*
 * Carries no Japanese privacy text, only an empty typed object.
 */
import type { privacy as English } from '../en/privacy.ts'

export const privacy: typeof English = {}
