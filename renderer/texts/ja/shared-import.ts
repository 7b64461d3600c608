import type { sharedImport as English } from '../en/shared-import.ts'

export const sharedImport: typeof English = {}
