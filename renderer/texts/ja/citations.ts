import type { citations as English } from '../en/citations.ts'

export const citations: typeof English = {}
