import type { VaultAskRequest } from '../../../common/home-chat.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import type { Passage, QueryEntity, SearchResult } from '../../../common/memory/search.ts'
import { trimToTokens } from '../../../common/memory/token-budget.ts'
import { JAPANESE } from '../../../common/scripts.ts'
import { distinctById, distinctValues } from '../../../common/values.ts'
import { dataBlock } from '../../ai/data-block.ts'
import { queryText } from '../../identity/home-chat/conversation.ts'
import type { MemoryContext, ReadContext } from '../context/context.ts'
import { dayOf, newestFirst } from '../db/times.ts'
import { personIdentityLine, relationToUser } from '../live/person-lines.ts'
import { type AnswerNote, numberPassages, oneLine, passageTokens } from '../prompts/evidence-blocks.ts'
import { openCommitments, pressingCommitments } from '../search/items/open-commitments.ts'
import { readScope } from '../search/passages/scope.ts'
import { retrieveNotesForAnswer } from './answer-notes.ts'
import { type AnswerScope, ambiguityNote, scopeNote } from './answer-scope.ts'
import { earlierQuestions, searchForAnswer } from './answer-search.ts'
import { askedCommitments } from './asked-commitments.ts'
import { contactsForQuestion, type KnownContact, knownContacts } from './contact-lines.ts'
import { isSaidIn } from './item-sources.ts'
import { namedPeople } from './last-time.ts'
import { withNewerValues } from './newer-values.ts'
import { includedMeetings, openMeetings } from './opened-meetings.ts'
import { askedPeriod } from './period-meetings.ts'

const ANSWER_PASSAGE_BUDGET = 24_000
/** For passages of which none is sure to answer. */
const UNSURE_PASSAGE_BUDGET = 5_000
const BRIEFS_BUDGET = 3_000
const CONTACTS_BUDGET = 2_000
const PERIOD_MEETINGS = 12
const MOST_OPENABLE = 40
const NEWEST_OPENABLE = 10
const MOST_ITEMS = 20

export interface AnswerEvidence
  extends Pick<SearchResult, 'passages' | 'items' | 'coverage' | 'status' | 'timeRange'> {
  scope: AnswerScope | null
  /** No passage was found for certain; those that are given only share words with the question. */
  areNearest: boolean
  notes: AnswerNote[]
  peopleRules: string[]
  briefsBlock: string
  contactsBlock: string
  /** Something that is recorded of a contact shares words with the question. */
  hasContactMatch: boolean
  openableIndex: string
}

/** All that the memory has for one question, cut to the prompt's budgets. */
export async function gatherAnswerEvidence(
  ctx: MemoryContext,
  request: VaultAskRequest,
  signal: AbortSignal,
): Promise<AnswerEvidence> {
  const read = ctx.readCtx()
  const { question } = request
  const result = await searchForAnswer(ctx, request, signal)
  const { scope } = result

  const openable = await includedMeetings(ctx)
  const namedIn = (asked: string) => namedPeople(ctx.db, asked, result.queryEntities)
  const periodOf = (asked: string) => askedPeriod(asked, openable, new Date(), namedIn(asked))
  const period = periodOf(question)
  // "Summarize my last meeting", and then "Who was there?"
  const lastPeriod = period ?? earlierQuestions(request).map(periodOf).findLast(Boolean)
  // "What happened this week?" has no words to search for, so what was found elsewhere only shares "happen"
  const asked =
    period?.isGeneral && period.meetings.length > 0 ? new Set(period.meetings.map(m => m.id)) : null
  const isAsked = (meetingId: string | null) => !asked || (meetingId !== null && asked.has(meetingId))

  const isUnsure = result.status === 'nothing_found'
  const found = result.passages.filter(({ meetingId }) => isAsked(meetingId))
  const isRead = lastPeriod?.isGeneral || lastPeriod?.isLastWith
  const budget = isRead ? ANSWER_PASSAGE_BUDGET / 2 : ANSWER_PASSAGE_BUDGET
  const kept = passagesWithinBudget(found, isUnsure ? UNSURE_PASSAGE_BUDGET : budget)
  const ofPeriod = isRead ? await periodPassages(ctx, lastPeriod!.meetings, kept) : []
  // "What's on Friday?" may mean the next one, of which the meetings of other days tell
  const mayBeNext = period?.mayBeNext ?? false
  const others = mayBeNext ? result.passages.filter(({ meetingId }) => !isAsked(meetingId)) : []
  const shown = [...kept, ...ofPeriod, ...passagesWithinBudget(others, UNSURE_PASSAGE_BUDGET)]
  const foundItems = result.items
    .filter(({ evidence }) => !asked || mayBeNext || evidence.some(({ meetingId }) => isAsked(meetingId)))
    .slice(0, MOST_ITEMS)
  // whatever is asked: there are more ways to ask for promises than could be told from other questions
  const namedIds = result.queryEntities.flatMap(({ ids }) => ids)
  const commitments = [
    ...pressingCommitments(openCommitments(read)),
    ...askedCommitments(read, period?.meetings.map(({ id }) => id) ?? [], namedIds),
  ]
  const { items, passages } = withNewerValues(read, distinctById([...foundItems, ...commitments]), shown)
  const named = result.queryEntities.slice(0, 6)
  const inEvidence = new Set([
    ...passages.flatMap(({ speakerEntityIds }) => speakerEntityIds),
    ...items.map(({ subjectId }) => subjectId),
  ])
  const askedDays = period?.isOfMeetings ? period.range : null
  const { met } = namedIn(question)
  // an empty list would mean all meetings
  const askedMeetings = { query: question, meetingIds: met ? ['', ...met] : [] }
  const contacts = await contactsForQuestion(ctx.db, await knownContacts(ctx), question, inEvidence)
  const knownIds = result.queryEntities.filter(({ status }) => status === 'unique').flatMap(({ ids }) => ids)
  return {
    passages,
    items,
    coverage: {
      ...result.coverage,
      ...(askedDays && (await readScope(ctx.db, askedMeetings, askedDays)).counts),
      droppedForBudget: result.coverage.droppedForBudget + found.length - kept.length,
    },
    status: ofPeriod.length > 0 ? 'found' : result.status,
    areNearest: isUnsure && passages.length > 0,
    // a vague time limits nothing
    timeRange: askedDays ?? (result.softRange ? null : result.timeRange),
    scope,
    notes: retrieveNotesForAnswer(ctx, queryText(request), knownIds),
    peopleRules: [
      ...(scope ? [scopeNote(scope)] : []),
      ...named.filter(({ status }) => status === 'ambiguous').map(ambiguityNote),
    ].map(oneLine),
    briefsBlock: briefsBlock(
      { ...read, lang: JAPANESE.test(question) ? 'ja' : 'en' },
      named,
      contacts.ranked,
    ),
    contactsBlock: contactsBlock(contacts.ranked, named),
    hasContactMatch: contacts.matches > 0,
    openableIndex: openableIndex(openable, passages, period?.meetings ?? []),
  }
}

/** One that is too long is left out; a shorter one after it may still fit. */
export function passagesWithinBudget(
  passages: readonly Passage[],
  budget = ANSWER_PASSAGE_BUDGET,
): Passage[] {
  const kept: Passage[] = []
  let room = budget
  for (const passage of passages) {
    if (passageTokens(passage) > room) continue
    room -= passageTokens(passage)
    kept.push(passage)
  }
  return numberPassages(kept)
}

/** For each item the passages in which it was said first and last. */
export function itemPassageKeys(items: readonly MemoryItem[], passages: readonly Passage[]): string[][] {
  const keyAt = (meetingId: string | null, at: number) =>
    passages.find(passage => isSaidIn({ meetingId, startSec: at }, passage))?.key
  return items.map(({ evidence }) => {
    const keys = distinctValues(
      evidence
        .filter(({ startSec }) => startSec !== null)
        .sort((a, b) => newestFirst(b.meetingDate, a.meetingDate) || a.startSec! - b.startSec!)
        .map(({ meetingId, startSec }) => keyAt(meetingId, startSec!)),
    )
    return distinctValues([keys[0], keys.at(-1)])
  })
}

/** What was said in a period that the question asks about in general, newest meeting first. */
async function periodPassages(
  ctx: MemoryContext,
  meetings: readonly MeetingIndexEntry[],
  found: readonly Passage[],
): Promise<Passage[]> {
  const read = meetings.slice(0, PERIOD_MEETINGS)
  const room = ANSWER_PASSAGE_BUDGET - found.reduce((sum, passage) => sum + passageTokens(passage), 0)
  return openMeetings(ctx, read, found, Math.min(12_000, Math.floor(room / Math.max(1, read.length))))
}

/** They stand among people. */
const projectMark = (id: string) => (id.startsWith('project:') ? ' (project)' : '')

function briefsBlock(
  read: ReadContext,
  entities: readonly QueryEntity[],
  contacts: readonly KnownContact[],
): string {
  const lines = entities
    .flatMap(({ candidates }) =>
      candidates.slice(0, 3).map(each => ({
        ...each,
        id: candidates.length > 1 ? ` (${each.entityId})` : projectMark(each.entityId),
      })),
    )
    .map(({ entityId, id, name, lastMetAt }) => {
      const identity = personIdentityLine(read, entityId)
      const parts = [
        `- ${name}${id}${identity ? `: ${identity}` : ''}`,
        relationToUser(read, entityId).line,
        lastMetAt && `last met ${dayOf(lastMetAt)}`,
        contacts.find(({ id }) => id === entityId)?.details,
      ]
      return parts.filter(Boolean).join('; ')
    })
  return lines.length > 0 ? dataBlock('memory', 'briefs', trimToTokens(lines.join('\n'), BRIEFS_BUDGET)) : ''
}

/** The others, as far as they fit: "Who are our clients?" names nobody. */
function contactsBlock(contacts: readonly KnownContact[], named: readonly QueryEntity[]): string {
  const briefed = new Set(
    named.flatMap(({ candidates }) => candidates.slice(0, 3).map(({ entityId }) => entityId)),
  )
  const lines = contacts
    .filter(({ id }) => !briefed.has(id))
    .map(({ id, name, details }) => `- ${name}${projectMark(id)}: ${details}`)
  return lines.length > 0
    ? dataBlock('memory', 'contacts', trimToTokens(lines.join('\n'), CONTACTS_BUDGET))
    : ''
}

/** The meetings of the passages and of the asked period, and the newest ones. */
function openableIndex(
  openable: readonly MeetingIndexEntry[],
  passages: readonly Passage[],
  ofPeriod: readonly MeetingIndexEntry[],
): string {
  const meetings = openable.toSorted((a, b) => newestFirst(a.date, b.date))
  const shown = new Set([
    ...passages.map(({ meetingId }) => meetingId),
    ...[...ofPeriod.slice(0, MOST_OPENABLE), ...meetings.slice(0, NEWEST_OPENABLE)].map(({ id }) => id),
  ])
  return meetings
    .filter(({ id }) => shown.has(id))
    .map(({ date, title }) => `- ${dayOf(date)} | ${oneLine(title)}`)
    .join('\n')
}
