import type { command as English } from '../en/command.ts'

export const command: typeof English = {}
