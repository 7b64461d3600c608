import type { errorBoundary as English } from '../en/error-boundary.ts'

export const errorBoundary: typeof English = {}
