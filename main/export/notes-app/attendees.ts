/*
 * Works out who took part in a meeting and who of them deserves a note, from the speaker labels
 * first and from the title when the labels name nobody but the user. The owner's set of lower-case
 * names is what separates the user from the others. A separate check keeps short recordings and
 * microphone tests out of the export. No state is kept here, so the same input gives the same
 * people.
 */
import type { MeetingSpeaker } from '../../../common/meeting.ts'
import { isPlaceholderSpeakerLabel } from '../../../common/speakers/speaker-labels.ts'
import { escapeRegExp } from '../../../common/values.ts'

export interface AttendeeInfo {
  /** Everybody with a name, the user included. */
  participants: string[]
  /** Those who get a person note. */
  attendees: string[]
  needsSpeakers: boolean
}

export interface Owner {
  /** As it is written in titles; empty while the user has given no name. */
  givenName: string
  /** Every speaker label that means the user, in lower case. */
  names: ReadonlySet<string>
}

export function ownerOf(fullName = '', aliases: readonly string[] = []): Owner {
  const words = fullName.trim().split(/\s+/)
  const [first = ''] = words
  // 'Mira Holt' gives me, mira holt, mira and holt. Without a name the blanks are filtered out and
  // just 'me' and the aliases remain.
  const names = ['me', fullName, first, words.at(-1) ?? '', ...aliases].map(name => name.trim().toLowerCase())
  return { givenName: first.charAt(0).toUpperCase() + first.slice(1), names: new Set(names.filter(Boolean)) }
}

/**
 * Expects a trimmed title in lower case. "test" counts at the start alone, so 'Testing 123' is
 * caught while 'Design contest' passes.
 */
const TEST_TITLE =
  /^test(?:ing)?\b|\b(?:can|could) you hear\b|\bable to hear\b|\bjust (?:testing|seeing if)\b|\bwondering if you|\bif this works\b|\bhear me\b|^hello[.?!,\s]+testing/

function isTestRecordingTitle(title: string): boolean {
  return TEST_TITLE.test(title.trim().toLowerCase())
}

export function isExportEligible(
  meeting: { title?: string; duration_seconds?: number },
  minSeconds: number,
): boolean {
  // The limit itself is long enough, and a missing duration counts as 0.
  return (meeting.duration_seconds ?? 0) >= minSeconds && !isTestRecordingTitle(meeting.title ?? '')
}

function isRealSpeakerLabel(label: string): boolean {
  return !isPlaceholderSpeakerLabel(label) && label.trim().toLowerCase() !== 'me'
}

function dedupeCaseInsensitive(texts: readonly string[]): string[] {
  return texts.filter((text, i) => texts.findIndex(other => other.toLowerCase() === text.toLowerCase()) === i)
}

const NAME = '[A-Z][A-Za-z]+'
const SEPARATOR = String.raw`\s*[-–—&/,]\s*`
const NO_NAMES = ['meeting', 'call', 'sync', 'demo', 'testing', 'test', 'me', 'team']

function attendeesFromTitle(title: string, { givenName }: Owner): string[] {
  const owner = String.raw`\b${escapeRegExp(givenName)}\b`
  const besideOwner = [
    `(${NAME})${SEPARATOR}${owner}`,
    String.raw`${owner}${SEPARATOR}(${NAME})\b`,
    String.raw`^(${NAME})\s+${owner}`,
    String.raw`${owner}\s+(${NAME})\b`,
  ]
  // With an empty given name, the owner patterns would shrink to bare word boundaries and take
  // ordinary title words for names, so they are left out.
  const rules = [String.raw`\b(?:with|w/?)\s+(${NAME}(?:\s+${NAME})?)`, ...(givenName ? besideOwner : [])]
  // Each rule gives its first match at most; a rule without one adds nothing. 'Team Mira' yields
  // Team here, which the filter below then drops.
  const found = rules.flatMap(rule => new RegExp(rule).exec(title)?.[1]?.replace(/\s+/, ' ') ?? [])
  return [...new Set(found)].filter(
    name => ![...NO_NAMES, givenName.toLowerCase()].includes(name.toLowerCase()),
  )
}

export function inferAttendees(
  speakers: readonly MeetingSpeaker[] | undefined,
  title: string,
  owner: Owner,
): AttendeeInfo {
  const labels = (speakers ?? []).map(({ label }) => String(label ?? '').trim())
  const participants = dedupeCaseInsensitive(labels.filter(isRealSpeakerLabel))
  const attendees = participants.filter(label => !owner.names.has(label.toLowerCase()))
  // One named speaker besides the user is enough to leave the title unread.
  if (attendees.length > 0) return { participants, attendees, needsSpeakers: false }
  const named = attendeesFromTitle(title, owner)
  return {
    participants: dedupeCaseInsensitive([...participants, ...named]),
    attendees: named,
    needsSpeakers: named.length === 0,
  }
}
