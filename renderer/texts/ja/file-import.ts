import type { fileImport as English } from '../en/file-import.ts'

export const fileImport: typeof English = {}
