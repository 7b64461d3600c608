/*
 * Combines the Japanese meeting access and tour tables into one `company` object.
 */
import type { company as English } from '../en/company.ts'
import { meetingAccess } from './company-meeting-access.ts'
import { tour } from './company-tour.ts'

export const company: typeof English = {
  meetingAccess,
  tour,
}
