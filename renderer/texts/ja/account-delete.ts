import type { accountDelete as English } from '../en/account-delete.ts'

export const accountDelete: typeof English = {}
