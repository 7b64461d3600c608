import type { sidebar as English } from '../en/sidebar.ts'

export const sidebar: typeof English = {}
