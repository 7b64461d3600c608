/*
 * Mirrors the English settings table, which is empty as well.
 */
import type { settings as English } from '../en/settings.ts'

export const settings: typeof English = {}
