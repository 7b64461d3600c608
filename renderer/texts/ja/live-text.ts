import type { liveText as English } from '../en/live-text.ts'

export const liveText: typeof English = {}
