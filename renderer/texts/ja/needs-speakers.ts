import type { needsSpeakers as English } from '../en/needs-speakers.ts'

export const needsSpeakers: typeof English = {}
