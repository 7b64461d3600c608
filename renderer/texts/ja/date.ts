import type { date as English } from '../en/date.ts'

export const date: typeof English = {}
