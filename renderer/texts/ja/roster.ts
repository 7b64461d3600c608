import type { roster as English } from '../en/roster.ts'

export const roster: typeof English = {}
