import type { company as English } from '../en/company.ts'

export const company: typeof English = {}
