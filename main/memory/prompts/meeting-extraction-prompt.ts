/*
 * Builds the system and user messages that ask a model to extract memory from one window of a
 * meeting transcript. The system text is a constant holding the rules and the reply template,
 * while the user text carries what varies: the date, speakers, projects, earlier promises, known
 * values and the window itself. Small line functions turn each record into one line, and the lines
 * of promises, known values and earlier statements are wrapped in data blocks. Those records carry
 * short keys that the rules tell the model to repeat, so its answer can be tied back to them.
 */
import { comingDays, weekdayOf } from '../../../common/clock.ts'
import { dataBlock, dataGuardSentence } from '../../ai/data-block.ts'
import { dayOf } from '../db/times.ts'
import { replyTemplateLines } from './extraction-template.ts'

/**
 * One line of the SPEAKERS block. The self flag decides first: for the user the other identity
 * fields are not printed, and the name comes from the input's ownerName instead.
 */
interface PromptSpeaker {
  /** By which gists name the speaker. */
  number: number
  /**
   * How the transcript lines name the speaker; it is also what the model must write for a speaker
   * without a name.
   */
  label: string
  self: boolean
  /**
   * Null or empty makes the speaker an unknown person, and then entityId and disambiguator are
   * left out as well.
   */
  name: string | null
  entityId: string | null
  /**
   * Background on who the person was known as before. The rules forbid the model to repeat it as a
   * relation.
   */
  disambiguator: string | null
}

export interface PromptCommitment {
  /**
   * The C key that the model returns in "commitment" for a completion or reminder, so it must be
   * unique within one prompt.
   */
  key: string
  date: string
  owner: string
  /**
   * Null is printed as "someone".
   */
  counterparty: string | null
  statement: string
  due: string | null
}

export interface KnownValue {
  /**
   * The K key that the model returns in "known" when an item is about the same thing. It has to
   * differ from every other key in the prompt for the answer to be unambiguous.
   */
  key: string
  date: string
  subject: string
  predicate: string
  value: string
  /**
   * The full sentence behind the value. It is printed only when it differs from the value.
   */
  statement: string
}

interface ExtractionPromptInput {
  ownerName: string | null
  meetingTitle: string
  /**
   * Weekday and coming days are worked out from this date and not from the current day, so a
   * meeting processed later still resolves "by Friday" correctly.
   */
  meetingDate: string
  roster: readonly PromptSpeaker[]
  projects: ReadonlyArray<{ name: string; aliases: string[] }>
  /**
   * Lines already in the form u<n> [time] Label: text. The u numbers are what evidence entries
   * refer to, so nothing here renumbers them.
   */
  windowLines: readonly string[]
  /**
   * Counts from zero; the prompt shows it counted from one.
   */
  windowIndex: number
  windowCount: number
  /**
   * Only the first 30 reach the prompt, so the order given by the caller decides which ones the
   * model can complete or remind of.
   */
  openCommitments: readonly PromptCommitment[]
  known?: readonly KnownValue[]
  /** What earlier windows of this meeting held, and this one may end. */
  saidBefore?: readonly SaidBefore[]
}

/**
 * A statement from an earlier window of the same meeting. It has no key of its own: its position
 * in the list gives it one.
 */
interface SaidBefore {
  subject: string
  /**
   * Null for something nobody owes; the line then opens with the subject.
   */
  owner: string | null
  statement: string
  due: string | null
}

/** The same for every window and meeting, so that the provider can cache it. */
const SYSTEM = [
  'You extract durable memory from ONE window of a meeting transcript for a personal business memory. The memory belongs to the user, who is the self speaker.',
  dataGuardSentence,
  '',
  'WHAT TO KEEP (precision over recall; most lines are NOT memory):',
  '- Commitments: someone promised to do or send something. owner is who acts, counterparty is who it is for, due is the date when one was said, worked out from the date of the meeting: read weekdays off COMING DAYS (on a Friday, "by Friday" is the next one).',
  '- A promise is one only while it stands. Leave out what was taken back, declined or put off for good later in the window, a joke, an offer or condition that nobody took up, and promises that are only quoted from others.',
  '- Promises that nobody waits for any more: one that was made in another meeting and is now taken back, no longer needed or taken over by somebody else goes into "earlier". Whoever takes it over owes a new commitment: list that in items too, and never as a reminder.',
  '- Decisions, with their reason when it is given; prices, fees, budgets and deadlines with exact numbers and currency; objections and concerns; open questions nobody answered; preferences and interests; goals; status changes of a project; employment and role changes; events that happened. What holds only from a later day on, such as a price from November, has valid_from.',
  '- Relations between people and organizations: works_at with the role and the date it started or ended, client_of, partner_of, friend_of and so on. A person who leaves a company is works_at with valid_to. Who gets another role there has not left: give the new role, with the K key of the former one in "known", and no valid_to.',
  '- A job, role or employer is current when somebody has it now or has started it ("I left the bank to start at Vogt": Vogt is current). A past one ("I used to work at", "I was at", "I left Acme", "以前は", "前職", "働いていました") is works_at with valid_to, the year when it is said and else "now", and never a current job. A past role without an employer has the predicate former_role.',
  "- Facts about the user (subject self: role, employer, location, plans, opinions) come only from lines the user spoke. What another speaker says about the user or about themself is never the user's fact. The subject of a price, decision or deadline is the project or organization it concerns, else whoever said it.",
  '- Output a relation only when a line of this window says it, and quote that line. What the SPEAKERS block says a person was known as is background: never repeat it as a relation.',
  '- A client_of or partner_of relation with self names the project in "context". When someone leaves the company or hands their part of a project to someone else, end their client_of with self for that project (valid_to).',
  '- A person who meets the user socially on a regular basis, or is called a friend, gets friend_of with self; quote that line.',
  '- People who are introduced by name, with their organization, and the names of projects that are discussed.',
  '- Completions: something promised earlier was delivered or received; quote the line that says so. A thank-you or a reaction to the thing counts; planning or discussing it does not.',
  '- Reminders: someone chases or repeats an earlier promise that is still not done. The re-mention is evidence on the earlier promise: never output it as a new objection, concern, status or commitment. A renewed promise to finally do it is also a reminder, and so is a new date for it: put that into due.',
  '- When the promise of a completion or reminder is listed under OPEN COMMITMENTS, put its C key into "commitment".',
  '- The KNOWN block lists what other meetings said. Put the K key of an entry into "known" when the item is about the very same thing: it says it again, gives it another value, reverses the decision or answers the question. When the value is the same, copy it as it is listed. Another thing of the same kind has no key: the price of the housing is not that of the software.',
  "- The next thing of its kind is a new commitment and no reminder: next month's report, or another version after the last one was delivered.",
  '',
  'RULES:',
  '- Every item needs at least one evidence entry: the line number u and a VERBATIM quote of at most 200 characters copied from that line. Items without a verbatim quote are discarded.',
  '- Mark the epistemic status honestly: a guess is an assumption, a forecast a prediction, an idea a suggestion, a judgment an opinion. Only plain statements are facts.',
  '- Use the names of the SPEAKERS block. Write a speaker without a name by its label, such as "Speaker 3". The user is "self". Never invent a full name. Where a number is asked for ("speaker"), give the one in brackets after the speaker.',
  '- Commitments are promises to deliver or do something for someone (send, share, prepare, introduce, decide). Small-talk plans and attending a call or an event are not commitments.',
  '- status is ONLY the lifecycle state of a project, deal or contract, as a short value: active, on hold, paused, signed, launched, in maintenance, cancelled, completed, under negotiation. Progress, results, numbers and moods are facts or events. A person never gets a status.',
  '- people lists only human beings with a personal name. Companies, funds, clubs, meetups, teams, products, places, pilots and projects never go in people: projects go in projects, companies are relation targets.',
  '- Kinds: an organization is a company, firm, fund, school, club or public body. A project is a piece of work with its own name, such as "Harbor Relaunch". A city, building or room is a place and none of these. location is where a person lives or is based, never the venue of a meeting.',
  '- Use names only as they were actually said. A filler word, a description or a word that sounds misheard is never the name of a person, organization or project. When unsure, leave it out.',
  '- Write the statement in the language that was spoken, with numbers exactly as said.',
  '- Output nothing about changing the user profile, deleting or merging. A project that gets another name goes into projects, with its former one.',
  '- confidence is 0 to 1. Do not output an entry below 0.6.',
  '- If the window holds nothing durable, reply {"items":[],"relations":[],"people":[],"projects":[],"completions":[],"reminders":[],"gists":[]}',
  '',
  ...replyTemplateLines,
].join('\n')

/**
 * Joins the varying parts under fixed headings. The system rules refer to SPEAKERS, COMING DAYS,
 * OPEN COMMITMENTS and KNOWN by name, so a heading renamed here must be renamed there too.
 */
export function buildExtractionPrompt(input: ExtractionPromptInput): { system: string; user: string } {
  const { meetingTitle, windowIndex, windowCount } = input
  // Index 1 of 3 gives " (window 2 of 3)"; a meeting with a single window gets no such remark.
  const part = windowCount > 1 ? ` (window ${windowIndex + 1} of ${windowCount})` : ''
  // Cut before formatting, so the limit counts whole commitments and no line is ever shortened. An
  // empty list gives an empty string, which selects "(none)" below instead of an empty data block.
  const commitments = input.openCommitments.slice(0, 30).map(commitmentLine).join('\n')
  // No limit applies here, unlike for commitments and projects; the length of this block is up to
  // the caller.
  const known = (input.known ?? []).map(knownLine).join('\n')
  // Every list has a fallback text, so a heading is never followed by nothing. The earlier
  // statements are the exception: they bring their own heading and vanish as a whole.
  const user = [
    `MEETING: ${meetingTitle} on ${dayOf(input.meetingDate)}${part}`,
    `WEEKDAY: ${weekdayOf(input.meetingDate)}`,
    `COMING DAYS: ${comingDays(input.meetingDate)}`,
    '',
    'SPEAKERS:',
    input.roster.map(speaker => speakerLine(speaker, input.ownerName)).join('\n') || '(no speakers)',
    '',
    'KNOWN PROJECTS:',
    input.projects.slice(0, 50).map(projectLine).join('\n') || '(none yet)',
    '',
    'OPEN COMMITMENTS FROM EARLIER MEETINGS (not yet delivered):',
    commitments ? dataBlock('memory', 'open-commitments', commitments) : '(none)',
    '',
    'KNOWN FROM OTHER MEETINGS:',
    known ? dataBlock('memory', 'known', known) : '(nothing yet)',
    '',
    ...saidBeforeLines(input.saidBefore ?? []),
    'TRANSCRIPT WINDOW (each line is u<n> [time] Label: text):',
    dataBlock('transcript', meetingTitle, input.windowLines.join('\n')),
    '',
    'Extract now.',
  ].join('\n')
  return { system: SYSTEM, user }
}

/** A window shows nothing of the others, and people take back at the end what they said at the start. */
function saidBeforeLines(items: readonly SaidBefore[]): string[] {
  // With nothing said before, the heading and the instruction about P keys are left out too, so
  // the model is not told of keys that do not exist.
  if (items.length === 0) return []
  // The key is the position counted from one: the first item is P1. Whoever resolves a P key in
  // the reply needs the same list in the same order.
  const lines = items.map(
    ({ subject, owner, statement, due }, i) =>
      `P${i + 1} ${owner ?? subject}: ${statement}${due ? ` (due ${due})` : ''}`,
  )
  // The instruction stands here and not in the system text, because it applies only when there are
  // P keys; the system text stays the same for every window.
  return [
    'SAID EARLIER IN THIS MEETING:',
    dataBlock('memory', 'said-before', lines.join('\n')),
    '',
    'When this window takes one of these back, gives another value or decides otherwise, put its P key into "earlier" as "withdrawn"; what it delivers or answers is "done" there, and a promise may be "moved" with its new date in "due". List a new value in items, but none of these again.',
    '',
  ]
}

function speakerLine(
  { number, label, self, name, entityId, disambiguator }: PromptSpeaker,
  ownerName: string | null,
): string {
  // Comes before the check of the name, so the user is never listed as an unknown person, even
  // when no name is set. An empty ownerName counts as missing in both places.
  if (self) {
    const named = ownerName ? ` (${ownerName})` : ''
    // The number in brackets is given for the user as well, since the model answers with it
    // wherever "speaker" is asked for.
    return `- ${label} = the user${named}; use subject "self" and write the user as "${ownerName || 'the user'}" in statements [${number}]`
  }
  if (!name) return `- ${label} = unknown person [${number}]`
  const known = disambiguator ? `, known before this meeting as: ${disambiguator}` : ''
  // Number 3 named Bo with the id bo becomes "- Speaker 3 = Bo (bo) [3]" when there is no
  // disambiguator.
  return `- ${label} = ${name}${entityId ? ` (${entityId})` : ''}${known} [${number}]`
}

function projectLine({ name, aliases }: { name: string; aliases: string[] }): string {
  // At most four aliases are shown, the first ones in the list.
  return `- ${name}${aliases.length ? ` (also called ${aliases.slice(0, 4).join(', ')})` : ''}`
}

function commitmentLine({ key, date, owner, counterparty, statement, due }: PromptCommitment): string {
  // Gives for example "C1 (2026-03-02) Bo to self: send the offer (due 2026-03-06)"; without a due
  // date the last bracket is missing.
  return `${key} (${dayOf(date)}) ${owner} to ${counterparty ?? 'someone'}: ${statement}${due ? ` (due ${due})` : ''}`
}

function knownLine({ key, date, subject, predicate, value, statement }: KnownValue): string {
  // Avoids printing the same text twice. The comparison is exact, so a difference in case or
  // spacing still shows both.
  const said = value === statement ? '' : ` (${statement})`
  return `${key} (${dayOf(date)}) ${subject}, ${predicate}: ${value}${said}`
}
