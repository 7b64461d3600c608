import type { listItem as English } from '../en/list-item.ts'

export const listItem: typeof English = {}
