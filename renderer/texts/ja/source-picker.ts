/*
 * Stays empty in Japanese, just like the English source picker table.
 */
import type { sourcePicker as English } from '../en/source-picker.ts'

export const sourcePicker: typeof English = {}
