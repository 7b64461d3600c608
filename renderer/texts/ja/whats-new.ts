import type { whatsNew as English } from '../en/whats-new.ts'

export const whatsNew: typeof English = {}
