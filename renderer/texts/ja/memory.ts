/*
 * Contains no Japanese memory text, so reading a key gives undefined.
 */
import type { memory as English } from '../en/memory.ts'

export const memory: typeof English = {}
