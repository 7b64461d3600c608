import type { meetingTrash as English } from '../en/meeting-trash.ts'

export const meetingTrash: typeof English = {}
