/*
 * Turns a stored proposal row into the view that the user reviews, with names and candidates as
 * they are now. proposalForReview starts from the stored view, passes each change first through
 * the refresh of candidates and then through that of the link's summary, and sets the title last.
 * It reads the database and the names in the context but writes nothing, so the stored row keeps
 * its old texts, and those tell which language to use.
 */
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MemoryProposal, ProposalChange } from '../../../common/memory/proposals.ts'
import type { ReadContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ProposalRow } from '../db/row-types.ts'
import { findEntitiesByName, getEntityRow } from '../rows/entities.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { isUndecided, proposalView } from '../rows/proposals.ts'
import { scoreCandidates } from '../search/names/candidates.ts'
import { candidateEvidence, roleDisambiguator } from '../search/names/role-line.ts'
import { peopleCalled } from '../search/names/short-names.ts'
import { ProposalTexts } from './proposal-texts.ts'

/** A question that waited shows whoever it may mean now, also who got the name since, by their present names and roles. */
export function proposalForReview(ctx: ReadContext, row: ProposalRow): MemoryProposal {
  const proposal = proposalView(row)
  const changes = proposal.changes.map(change => withCurrentTitle(ctx, withCurrentCandidates(ctx, change)))
  return { ...proposal, title: proposalTitle(ctx.db, row), changes }
}

/** A meeting mostly gets its title after it was read. The language stays the one that the proposal was written in. */
export function proposalTitle(db: MemoryDb, { source, source_ref, title }: ProposalRow): string {
  const meeting = source === 'meeting' && getMeetingRow(db, source_ref ?? '')
  if (!meeting) return title
  // The stored title is the only trace of the language: "Updates from Kick-off" gives English, and
  // a title without that prefix gives Japanese.
  return ProposalTexts.meetingUpdatesTitle(meeting.title, title.startsWith('Updates ') ? 'en' : 'ja')
}

function withCurrentTitle({ db, names }: ReadContext, change: ProposalChange): ProposalChange {
  const { action, meetingId, projectId, summary } = change
  const meeting = action === 'link_meeting_project' && getMeetingRow(db, meetingId ?? '')
  const project = names.name(projectId)
  // A meeting or project that can't be found leaves the stored summary as it was, which is better
  // than a sentence with a gap.
  if (!meeting || !project) return change
  const lang = summary.startsWith('Link ') ? 'en' : 'ja'
  return { ...change, summary: ProposalTexts.linkProject(meeting.title, project, lang) }
}

function withCurrentCandidates({ db, names }: ReadContext, change: ProposalChange): ProposalChange {
  if (!change.candidateIds || !isUndecided(change)) return change
  const { name = '', kind } = change.entity ?? {}
  const named = findEntitiesByName(db, name, kind)
  // Short forms such as a bare first name are tried only when no entity has the name itself.
  const namesakes = named.length > 0 ? named : peopleCalled(db, name)
  // The Set keeps stored candidates first and drops repeats. An id without a row gives undefined,
  // which isn't 0, so deleted entities go along with archived ones.
  const candidateIds = [...new Set([...change.candidateIds, ...namesakes.map(({ id }) => id)])].filter(
    id => id !== SELF_ID && getEntityRow(db, id)?.archived === 0,
  )
  const candidates = candidateIds.flatMap(id => {
    const disambiguator = roleDisambiguator(db, id, names)
    return scoreCandidates([candidateEvidence(db, names, id, { disambiguator })])
  })
  return { ...change, candidateIds, candidates }
}
