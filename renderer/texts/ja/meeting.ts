/*
 * Exports an empty Japanese meeting table, typed against its English counterpart.
 */
import type { meeting as English } from '../en/meeting.ts'

export const meeting: typeof English = {}
