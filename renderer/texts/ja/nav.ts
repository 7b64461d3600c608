import type { nav as English } from '../en/nav.ts'

export const nav: typeof English = {}
