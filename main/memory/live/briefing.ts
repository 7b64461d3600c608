/*
 * Builds the briefing for a running meeting from its participants and the latest talk. The active
 * project is settled first, because it shapes the items chosen for each person, the search for
 * related passages and the prompt text. Facts about people come from the database, while embedding
 * the talk and searching may fail or run late; their failures turn into null or an empty list, and
 * the briefing goes out without them.
 */
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { BriefingParticipant, BriefingRequest, MeetingBriefing } from '../../../common/memory/live.ts'
import type { Passage, SearchRequest } from '../../../common/memory/search.ts'
import { tokenize } from '../../../common/search/tokenize.ts'
import { distinctValues } from '../../../common/values.ts'
import { timeoutSignal } from '../../basics/timeout-signal.ts'
import type { MemoryContext, ReadContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getMeta } from '../db/meta.ts'
import { nowIso } from '../db/times.ts'
import { numberPassages } from '../prompts/evidence-blocks.ts'
import { getEntityRow } from '../rows/entities.ts'
import { resolveQueryEntities } from '../search/names/query-entities.ts'
import { isSure } from '../search/passages/weigh.ts'
import { searchDetailed } from '../search/search.ts'
import { ownerIdentity } from '../summaries/entity-summary.ts'
import { type QuantizedVector, quantizeVector } from '../vectors/quantize.ts'
import { entityProjects } from '../views/connections.ts'
import { participantsBlock } from './briefing-blocks.ts'
import { briefingTexts } from './briefing-texts.ts'
import { itemsAbout, openCommitmentsOf } from './participant-items.ts'
import { personIdentityLine, relationToUser } from './person-lines.ts'
import { activeProjectOf, guessMeetingProject } from './project-guess.ts'

/** People are talking: a briefing without the semantic part beats a late one. */
const EMBED_TIMEOUT_MS = 400
/**
 * `passages` limits the search, the other numbers apply to each person.
 */
const LIMITS = {
  brief: { commitments: 4, items: 5, discussions: 3, passages: 4 },
  more: { commitments: 10, items: 12, discussions: 8, passages: 8 },
}

/** What the memory knows of the people in a running meeting and of what they are talking about. */
export async function liveBriefing(ctx: MemoryContext, request: BriefingRequest): Promise<MeetingBriefing> {
  const read = ctx.readCtx()
  const { db, names } = read
  const { meetingId, pinnedProjectId } = request
  const limits = request.depth === 'more' ? LIMITS.more : LIMITS.brief
  // The end of the text is kept, as the newest talk matters most. Embedding and search query cut
  // it down further, to 3,000 and 600 characters.
  const recentText = request.recentText.slice(-4_000)
  // Ids without an entity row are dropped, so the steps below deal only with people the memory
  // has.
  const presentIds = distinctValues(request.participants.map(({ entityId }) => entityId)).filter(id =>
    getEntityRow(db, id),
  )
  // The user gets no profile of their own but stays in `presentIds`, which serves the fallback
  // query and the check for ambiguous names.
  const personIds = presentIds.filter(id => id !== SELF_ID)

  // A pinned project replaces guessing altogether and is the only entry.
  const projectGuesses = pinnedProjectId
    ? [{ projectId: pinnedProjectId, name: names.name(pinnedProjectId), score: 1, reasons: ['pinned'] }]
    : guessMeetingProject(read, personIds, recentText)
  const activeProjectId = activeProjectOf(projectGuesses)
  // With nobody but the user present there are no items to rank by topic, so the wait for an
  // embedding is saved.
  const talk = personIds.length > 0 ? await embedTalk(ctx, recentText) : null
  const topic = { tokens: tokenize(recentText), talk, projectId: activeProjectId }
  // Collected for everybody before any profile is built, because `connection` compares each person
  // with all the others.
  const people = personIds.map(id => ({
    id,
    projects: entityProjects(read, id),
    meetings: attendedMeetings(db, id),
  }))

  const participants = people.map((person): BriefingParticipant => {
    const { id, projects, meetings } = person
    const { line, changes } = relationToUser(read, id)
    // The assertion holds because every id here came from this same list. If two speakers share
    // one entity, the first one's id is used.
    return {
      speakerId: request.participants.find(({ entityId }) => entityId === id)!.speakerId,
      entityId: id,
      name: names.name(id),
      identityLine: personIdentityLine(read, id),
      howYouKnow: line,
      changes,
      sharedProjects: projects.map(project => ({
        id: project.id,
        name: project.name,
        relevant: project.id === activeProjectId,
      })),
      openCommitments: openCommitmentsOf(read, id).slice(0, limits.commitments),
      ...itemsAbout(read, id, topic, limits.items),
      lastDiscussions: meetings
        .filter(meeting => meeting.meetingId !== meetingId)
        .slice(0, limits.discussions),
      connectedParticipants: people.flatMap(other => {
        // Comparing the objects themselves keeps a person from being connected to themselves;
        // `reason` is then false and adds nothing.
        const reason = other !== person && connection(read, person, other)
        return reason ? { entityId: other.id, name: names.name(other.id), reason } : []
      }),
    }
  })

  // Without any talk the names of those present become the query. The search runs when there are
  // at least 20 characters of talk or a known person is present.
  const query = recentText.trim() ? recentText.slice(-600) : presentIds.map(id => names.name(id)).join(' ')
  const relatedHistory =
    recentText.trim().length >= 20 || presentIds.length > 0
      ? await relatedPassages(ctx, {
          query,
          entityIds: personIds,
          projectIds: distinctValues([activeProjectId]),
          excludeMeetingId: meetingId,
          limit: limits.passages,
        })
      : []
  const { block, tokens } = participantsBlock(
    participants,
    names.name(activeProjectId),
    relatedHistory,
    ownerIdentity(ctx),
  )
  // The same set serves as attendees and as linked entities when names in the talk are resolved.
  // Only names that remain ambiguous are reported, with their candidates.
  const present = new Set(presentIds)
  const ambiguousNames = resolveQueryEntities(db, recentText, names, {
    attendees: present,
    linked: present,
  })
    .filter(({ status }) => status === 'ambiguous')
    .map(({ name, candidates }) => ({ name, candidates }))
  return {
    meetingId,
    participants,
    projectGuesses,
    activeProjectId,
    relatedHistory,
    promptBlock: block,
    promptTokens: tokens,
    ambiguousNames,
    generatedAt: nowIso(),
  }
}

/** Newest first. */
function attendedMeetings(db: MemoryDb, personId: string): BriefingParticipant['lastDiscussions'] {
  // A person can have several rows for one meeting, so these are grouped into one. HAVING keeps
  // the meeting if at least one of them has the attendee role, while the gist may come from any of
  // them.
  return db.all(
    `SELECT m.id AS meetingId, m.title, m.date, MAX(e.gist) AS gist FROM meeting_entities e JOIN meetings m ON m.id = e.meeting_id
     WHERE e.entity_id = ? AND m.excluded = 0 GROUP BY m.id HAVING MAX(e.role = 'attendee') ORDER BY m.date DESC`,
    personId,
  )
}

/**
 * The part of a person's data that `connection` compares.
 */
interface Ties {
  projects: Array<{ id: string; name: string }>
  meetings: Array<{ meetingId: string }>
}

/**
 * A shared project takes precedence over shared meetings. Without one, two meetings in common give
 * null and three give "3 shared meetings".
 */
function connection({ lang }: ReadContext, a: Ties, b: Ties): string | null {
  const projects = a.projects.filter(({ id }) => b.projects.some(project => project.id === id))
  if (projects.length > 0) return briefingTexts[lang].bothOn(projects.map(({ name }) => name))
  // A set, so that each of the other person's meetings is looked up directly instead of by
  // scanning the list.
  const attended = new Set(b.meetings.map(({ meetingId }) => meetingId))
  const shared = a.meetings.filter(({ meetingId }) => attended.has(meetingId)).length
  return shared >= 3 ? briefingTexts[lang].sharedMeetings(shared) : null
}

/** Null when there is too little talk or no semantic index. */
async function embedTalk(ctx: MemoryContext, recentText: string): Promise<QuantizedVector | null> {
  const model = getMeta(ctx.db, 'embed_model')
  // Checked before the request, so that short talk or a disabled index costs no waiting time.
  if (!model || !ctx.settings.semanticIndex || recentText.trim().length < 40) return null
  const signal = timeoutSignal(EMBED_TIMEOUT_MS, ctx.signal)
  // A timeout counts like any other failure: no vector, and the briefing goes on.
  const answer = await ctx.llm.embed([recentText.slice(-3_000)], 'live', signal).catch(() => null)
  // Vectors of different models can't be compared, so an answer from another model than the
  // index's is discarded, as is an empty one.
  return answer?.model === model && answer.vectors[0]?.length ? quantizeVector(answer.vectors[0]) : null
}

/** The people are worth showing also when the search fails. */
async function relatedPassages(ctx: MemoryContext, asked: SearchRequest): Promise<Passage[]> {
  // Only passages are wanted here, from any time; items about the people are gathered separately.
  const request = { ...asked, includeItems: false, timeRange: null }
  const result = await searchDetailed(ctx, request, { semanticTimeoutMs: EMBED_TIMEOUT_MS }).catch(() => null)
  // Unsure passages are dropped before numbering, so H keys go only to those that are kept.
  return numberPassages(result?.passages.filter(isSure) ?? [], 'H')
}
