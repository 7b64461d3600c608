import type { add as English } from '../en/add.ts'

export const add: typeof English = {}
