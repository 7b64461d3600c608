import type { capture as English } from '../en/capture.ts'

export const capture: typeof English = {}
