import type { mention as English } from '../en/mention.ts'

export const mention: typeof English = {}
