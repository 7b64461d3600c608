/*
 * Collects the names that a run met without placing them and turns them into proposals. The noting
 * functions fill two maps on the run, one for projects and one for people and organisations, both
 * keyed by normalized name, so repeated mentions land in one entry. The reply's lists then correct
 * the kind and strength of those entries. Proposing reads both maps once and adds to the run's
 * changes or to a change that already waits, so all noting has to come first. Names that fit
 * several people take another path: they become questions that are inserted as proposals directly.
 */
import { normalizeNameKey, spokenCompany } from '../../../../common/identity/name-key.ts'
import type { EntityKind, ProposalChange } from '../../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import { distinctValues } from '../../../../common/values.ts'
import { ProposalTexts } from '../../review/proposal-texts.ts'
import { organisationCalled } from '../../rows/entities.ts'
import { insertProposal } from '../../rows/proposals.ts'
import { nameTombstone } from '../../rows/tombstones.ts'
import {
  corroborateWaitingChange,
  MOST_PROJECT_LINES,
  mergeEvidence,
  newChange,
} from '../../rows/waiting-changes.ts'
import { isSingleWord } from '../../rules/name-in-text.ts'
import { isOrgName, isWrittenLikeName } from '../../rules/plausible-names.ts'
import { nameKeyWithoutHonorific } from '../../search/names/name-variants.ts'
import type { ExtractionReply } from '../reply/parse-reply.ts'
import { notAskedYet } from './asked-before.ts'
import { isBlockedSubject } from './gates.ts'
import { gateNewName, type NameCandidate } from './name-gate.ts'
import { type MentionResolution, projectIdByName, resolveMention } from './resolve-mention.ts'
import { type ApplyRun, evidenceEntries, type PendingName, sourceLine } from './run.ts'

/** The names that a run met and couldn't place, and the questions to the user that follow from them. */

/** `strong`: the name stands where a person is expected. */
export function noteMentionedName(
  run: ApplyRun,
  mention: MentionResolution | null,
  evidence: EvidenceRef[],
  strong = false,
): void {
  // An ambiguous name never becomes a pending one. The first mention under an id supplies the
  // evidence of the question, and later ones add nothing.
  if (mention?.ambiguous) {
    const { name, candidates } = mention.ambiguous
    if (!run.identityQuestions.has(mention.id))
      run.identityQuestions.set(mention.id, { name, candidates, evidence: evidence.slice(0, 2) })
  } else if (mention?.unknownName) {
    const name = mention.unknownName
    // If the name is already pending, its first kind and evidence stay, and only the two flags
    // below can still change.
    const pending = pendingName(run, name, isOrgName(name) ? 'org' : 'person', evidence.slice(0, 2))
    pending.fromSpeaker ||= mention.id.startsWith('speaker:')
    // Flags only go from false to true. The pattern wants a capital, or a letter of a script
    // without case: "Anna" and "アオゾラ" pass, "anna" stays weak.
    pending.strong ||= pending.fromSpeaker || (strong && /\p{Lu}|\p{Lo}/u.test(name))
  }
}

/** `certain`: people work there. A client or a partner may be a person after all. */
export function noteUnknownOrganisation(
  run: ApplyRun,
  name: string,
  evidence: EvidenceRef[],
  certain: boolean,
): void {
  const pending = pendingName(run, name, 'org', evidence.slice(0, 2))
  // An uncertain organisation doesn't overrule a strong entry, so a name already expected to be a
  // person stays one. A certain one does.
  if (certain || !pending.strong) Object.assign(pending, { kind: 'org', strong: true })
}

export function noteUnknownProject(
  run: ApplyRun,
  name: string,
  evidence: EvidenceRef[],
  formerName?: string,
): void {
  const key = normalizeNameKey(name)
  // The rest of the entry is spread back below, so a former name that was noted earlier survives a
  // later call without one. Lines that tell of a renaming go before the known ones.
  const { evidence: known = [], ...pending } = run.pendingProjects.get(key) ?? { name }
  run.pendingProjects.set(key, {
    ...pending,
    ...(formerName && { formerName }),
    // the question shows the first lines
    evidence: formerName
      ? mergeEvidence(evidence, known, MOST_PROJECT_LINES)
      : mergeEvidence(known, evidence, MOST_PROJECT_LINES),
  })
}

/** A name that is listed both as an organisation and as a project is left out. */
export function listedKinds({ people, projects, organizations }: ExtractionReply): ApplyRun['kinds'] {
  const works = new Set(projects.map(({ name }) => normalizeNameKey(name)))
  const orgs = new Set(organizations.map(normalizeNameKey))
  const kinds = new Map<string, EntityKind>()
  // People go in first, and the loops below may overwrite them. A name listed as a person and a
  // project ends as a project, but one in all three lists stays a person, as both loops skip it.
  for (const { name } of people) kinds.set(normalizeNameKey(name), 'person')
  for (const key of works) if (!orgs.has(key)) kinds.set(key, 'project')
  for (const key of orgs) if (!works.has(key)) kinds.set(key, 'org')
  return kinds
}

/** Only single words: some models list freelancers as companies, by their full name. */
export function listedThings({ people, projects, organizations }: ExtractionReply): ApplyRun['things'] {
  const called = new Set(people.map(({ name }) => normalizeNameKey(name)))
  const listed = [...organizations, ...projects.map(({ name }) => name)].map(normalizeNameKey)
  return new Set(listed.filter(key => isSingleWord(key) && !called.has(key)))
}

export function noteListedNames(run: ApplyRun, { people, organizations, projects }: ExtractionReply): void {
  for (const { name, org, evidence } of people) {
    if (!resolveMention(run, name)?.unknownName) continue
    const pending = pendingName(run, name, 'person', evidenceEntries(run, evidence))
    // The listed spelling replaces the one noted first. Without an employer the kind stays as it
    // was noted, which may be an organisation.
    Object.assign(pending, { name, strong: true, kind: org ? 'person' : pending.kind })
  }
  // This list only changes names that are already pending and adds none. It runs after the people,
  // so a name in both lists ends as an organisation, unless it came from a speaker.
  for (const name of organizations) {
    const pending = run.pendingNames.get(normalizeNameKey(name))
    if (!pending || pending.fromSpeaker) continue
    pending.kind = 'org'
    // The checks run only for a weak entry. If one fails, the entry is an organisation all the
    // same but stays weak, and weak names aren't proposed.
    pending.strong ||=
      run.kinds.get(normalizeNameKey(name)) === 'org' &&
      !run.pendingProjects.has(normalizeNameKey(name)) &&
      // アオゾラ is known as アオゾラ社, too
      !organisationCalled(run.db, spokenCompany(name).replace(/社$/, ''), true) &&
      isWrittenLikeName(name, pending.evidence) &&
      !run.changes.some(({ item }) => item?.subjectName === name)
  }
  for (const { name, formerly, evidence } of projects) {
    const key = normalizeNameKey(name)
    // Otherwise the same word could be asked about as a person or organisation besides the
    // project. This comes before the check for known projects, so the entry goes in that case,
    // too.
    if (isSingleWord(key) && run.kinds.get(key) === 'project' && !run.pendingNames.get(key)?.fromSpeaker)
      run.pendingNames.delete(key)
    if (projectIdByName(run, name)) continue
    const formerId = projectIdByName(run, formerly)
    // If the former project is on record, its recorded name is used instead of the wording in the
    // reply.
    const formerName = formerId ? run.names.name(formerId) : (formerly ?? undefined)
    noteUnknownProject(run, name, evidenceEntries(run, evidence), formerName)
  }
}

export function proposeNewEntities(run: ApplyRun): void {
  for (const { kind, name, evidence, strong, fromSpeaker } of run.pendingNames.values()) {
    const deletedAt = nameTombstone(run.db, name)?.created_at
    // Names from a speaker and names that were deleted before skip the gate. A deleted name is
    // asked about again with that as the reason, while a deleted project is left out below.
    if (strong && !isBlockedSubject(run, `name:${name}`))
      proposeEntity(run, { kind, name, evidence }, fromSpeaker || Boolean(deletedAt), deletedAt)
  }
  for (const project of run.pendingProjects.values()) {
    // nobody has to hear twice that a project which is known has another name
    const isRenamed = projectIdByName(run, project.formerName ?? null) !== null
    if (!nameTombstone(run.db, project.name)) proposeEntity(run, { ...project, kind: 'project' }, isRenamed)
  }
  // This has to wait for both loops: if "Heron" is proposed as the new name of "Lark", a separate
  // proposal to create "Lark" is dropped here.
  const former = distinctValues(run.changes.map(({ entity }) => entity?.formerName))
  run.changes = run.changes.filter(
    ({ action, entity }) => action !== 'create_entity' || !former.includes(entity?.name ?? ''),
  )
}

/** One proposal for each name that fits several people. */
export function askWhoIsMeant(run: ApplyRun): string[] {
  const { db, lang } = run
  return [...run.identityQuestions.values()].flatMap(({ name, candidates, evidence }) => {
    const question = newChange({
      action: 'resolve_identity',
      summary: ProposalTexts.whichPerson(name, lang),
      reason: ProposalTexts.reasonAmbiguous(lang),
      ambiguous: true,
      candidateIds: candidates.map(({ entityId }) => entityId),
      candidates,
      entity: { kind: 'person', name },
      evidence,
    })
    // A question that was asked before yields an empty list, so the returned ids are those of
    // newly inserted proposals.
    if (notAskedYet(run, [question]).length === 0) return []
    const title = ProposalTexts.identityTitle(name, lang)
    return insertProposal(db, {
      source: 'identity',
      sourceRef: run.meeting?.id ?? run.noteId,
      title,
      changes: [question],
    }).id
  })
}

function pendingName(
  run: ApplyRun,
  name: string,
  kind: PendingName['kind'],
  evidence: EvidenceRef[],
): PendingName {
  // The object returned is the one in the map, so callers change the entry by setting its fields.
  const key = normalizeNameKey(name)
  const pending = run.pendingNames.get(key) ?? { name, kind, evidence, strong: false, fromSpeaker: false }
  run.pendingNames.set(key, pending)
  return pending
}

function proposeEntity(run: ApplyRun, heard: NameCandidate, exempt: boolean, deletedAt?: string): void {
  // Only names from a meeting pass the gate, which may add evidence from earlier meetings. With a
  // note there is no meeting, and the name goes on as heard.
  const candidate = exempt || !run.meeting ? heard : gateNewName(run.db, run.meeting, heard)
  if (!candidate) return
  const { kind, name, formerName, evidence } = candidate
  // The key function is a parameter because waiting changes are compared without honorifics, but
  // changes of this run by the normalized name. The first proposal for a name in a run wins.
  const creates =
    (keyOf: (name: string) => string) =>
    ({ action, entity }: ProposalChange) =>
      action === 'create_entity' && keyOf(entity?.name ?? '') === keyOf(name)
  if (corroborateWaitingChange(run.db, '"create_entity"', creates(nameKeyWithoutHonorific), evidence)) {
    run.result.corroborated++
  } else if (!run.changes.some(creates(normalizeNameKey))) {
    run.changes.push(
      newChange({
        action: 'create_entity',
        summary: formerName
          ? ProposalTexts.renamed(formerName, name, run.lang)
          : ProposalTexts.newEntity(kind, name, run.lang),
        reason: deletedAt ? ProposalTexts.deletedName(deletedAt, run.lang) : sourceLine(run),
        consequential: Boolean(deletedAt),
        entity: { kind, name, formerName },
        evidence,
      }),
    )
  }
}
