import type { failures as English } from '../en/failures.ts'

export const failures: typeof English = {}
