import { randomUUID } from 'node:crypto'

/** An id becomes part of file names, so nothing in it may lead anywhere else. */
const MEETING_ID_PATTERN = /^[A-Za-z0-9_-]{1,128}$/

export function generateMeetingId(): string {
  return randomUUID()
}

export function isValidMeetingId(id: unknown): id is string {
  return typeof id === 'string' && MEETING_ID_PATTERN.test(id)
}

export function checkMeetingId(id: unknown): string {
  if (!isValidMeetingId(id)) throw new Error('invalid meeting id')
  return id
}
