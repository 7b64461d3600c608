/*
 * Exports an empty Japanese person table that satisfies the English type.
 */
import type { person as English } from '../en/person.ts'

export const person: typeof English = {}
