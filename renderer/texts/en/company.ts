/*
 * Gathers the meeting access and tour texts into one object, each under its own key, so their key
 * names cannot collide.
 */
import { meetingAccess } from './company-meeting-access.ts'
import { tour } from './company-tour.ts'

export const company = {
  meetingAccess,
  tour,
}
