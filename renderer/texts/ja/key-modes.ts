/*
 * Supplies no Japanese strings, only an empty object checked against the English type.
 */
import type { keyModes as English } from '../en/key-modes.ts'

export const keyModes: typeof English = {}
