import type { chat as English } from '../en/chat.ts'

export const chat: typeof English = {}
