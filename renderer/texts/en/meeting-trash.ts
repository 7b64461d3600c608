export const meetingTrash = {}
