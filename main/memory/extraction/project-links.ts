/*
 * Decides which projects a meeting belongs to. A project is scored by where its names occur in the
 * title and text, by whether the meeting's items named it, and by the share of attendees already
 * tied to it. The scores are then walked from high to low, and each leads to an active link, a
 * pending link with a proposal, or nothing.
 */
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { ProposalChange } from '../../../common/memory/proposals.ts'
import type { MemoryLanguage } from '../../../common/memory/records.ts'
import { tokenize } from '../../../common/search/tokenize.ts'
import { escapeRegExp } from '../../../common/values.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EntityRow, MeetingProjectRow } from '../db/row-types.ts'
import { ProposalTexts } from '../review/proposal-texts.ts'
import { getEntityRow, listEntityRows, rowAliases } from '../rows/entities.ts'
import { insertProposal } from '../rows/proposals.ts'
import { newChange } from '../rows/waiting-changes.ts'
import { insertRow } from '../rows/write-row.ts'
import { containsName, isLatinText } from '../rules/name-in-text.ts'
import { roundScore } from '../search/names/candidates.ts'

interface ProjectLinkInput {
  meetingId: string
  title: string
  text: string
  attendees: ReadonlySet<string>
  /** The projects that the meeting's items named. */
  tagged: ReadonlySet<string>
}

interface ProjectScore {
  projectId: string
  score: number
  /** The title or what was learned names the project. */
  isCertain: boolean
}

/**
 * A name in the text scores 0.5, so it needs people to link: with half of the others known it gets
 * 0.5 + 0.3 * 0.5 = 0.65. People alone reach 0.3 at most, too little even for an offer.
 */
const LINK_FROM = 0.6
const OFFER_FROM = 0.35
const CLEAR_LEAD = 0.15

/** Highest first. */
function scoreMeetingProjects(db: MemoryDb, input: ProjectLinkInput): ProjectScore[] {
  const projects = listEntityRows(db, { kind: 'project' })
  if (projects.length === 0) return []
  const [title, text] = [normalizeNameKey(input.title), normalizeNameKey(input.text)]
  const words = new Set(tokenize(`${input.title} ${input.text}`))
  const formsOf = (project: EntityRow) =>
    [project.name, ...rowAliases(project)].map(normalizeNameKey).filter(form => form.length >= 3)
  const said = new Set(
    projects.flatMap(formsOf).filter(form => [title, text].some(part => containsName(part, form))),
  )
  return projects
    .map(project => {
      const forms = formsOf(project)
      // Said names of other projects that contain one of this project's. With "atlas" and "atlas
      // 2" both said, Atlas gets "atlas 2" here and Atlas 2 gets nothing.
      const longer = [...said].filter(
        name => !forms.includes(name) && forms.some(form => containsName(name, form)),
      )
      const isSaidIn = (part: string) => {
        // "atlas 2 and atlas" becomes "| and atlas", which still names Atlas.
        const rest = withoutNames(part, longer)
        return forms.some(form => said.has(form) && containsName(rest, form))
      }
      const nameWords = tokenize(project.name).filter(word => word.length > 2 && word !== 'project')
      const isCertain = input.tagged.has(project.id) || isSaidIn(title)
      const isMentioned = isSaidIn(text)
      const hasWords =
        longer.length === 0 && nameWords.length >= 2 && nameWords.every(word => words.has(word))
      const score = isCertain ? 0.7 : isMentioned ? 0.5 : hasWords ? 0.35 : 0
      const share = shareOfProjectPeople(db, project.id, input)
      return { projectId: project.id, score: roundScore(score + 0.3 * share), isCertain }
    })
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
}

/** "Atlas 2 weekly" is about Atlas 2 and not about Atlas, but "Atlas 24 March" is. */
function withoutNames(text: string, names: readonly string[]): string {
  return names.reduce((rest, name) => {
    // Other scripts may write words without spaces between them, so there only a digit next to the
    // name prevents the cut.
    const inside = isLatinText(name) ? '[a-z0-9\\u00c0-\\u024f]' : '\\d'
    return rest.replace(new RegExp(`(?<!${inside})${escapeRegExp(name)}(?!${inside})`, 'g'), '|')
  }, text)
}

/** Links the meeting to the projects it clearly was about, which it returns, and offers the doubtful ones. The user's links stay. */
export function linkMeetingProjects(
  db: MemoryDb,
  input: ProjectLinkInput & { lang: MemoryLanguage },
): string[] {
  const { meetingId, lang } = input
  const scores = scoreMeetingProjects(db, input)
  const links = db.all<MeetingProjectRow>('SELECT * FROM meeting_projects WHERE meeting_id = ?', meetingId)
  const linked: string[] = []
  const changes: ProposalChange[] = []
  for (const [place, { projectId, score, isCertain }] of scores.entries()) {
    const existing = links.find(link => link.project_id === projectId)
    // A skipped project keeps its place in the scores, so at the top it still denies the next one
    // the lead.
    if (existing?.origin === 'user') continue
    const write = (status: MeetingProjectRow['status']) =>
      insertRow(
        db,
        'meeting_projects',
        { meeting_id: meetingId, project_id: projectId, score, origin: 'auto', status },
        'OR REPLACE',
      )
    // 0.65 against 0.5 leads, 0.65 against 0.6 does not. A single project leads by its whole
    // score.
    const leads = place === 0 && roundScore(score - (scores[1]?.score ?? 0)) >= CLEAR_LEAD
    if (score >= LINK_FROM && (leads || isCertain)) {
      // A rejected link gets its new score but stays rejected, while a pending one becomes active.
      write(existing?.status === 'rejected' ? 'rejected' : 'active')
      linked.push(projectId)
    } else if (score >= OFFER_FROM && !existing) {
      // This row also keeps a later reading from offering the project again, since offers need a
      // project without a link.
      write('pending')
      const summary = ProposalTexts.linkProject(input.title, getEntityRow(db, projectId)!.name, lang)
      changes.push(
        newChange({
          action: 'link_meeting_project',
          summary,
          reason: ProposalTexts.spokenOf(lang),
          meetingId,
          projectId,
        }),
      )
    }
  }
  if (changes.length > 0) {
    insertProposal(db, {
      source: 'project_link',
      sourceRef: meetingId,
      title: ProposalTexts.projectTitle(lang),
      changes,
    })
  }
  return linked
}

function shareOfProjectPeople(
  db: MemoryDb,
  projectId: string,
  { meetingId, attendees }: ProjectLinkInput,
): number {
  const others = [...attendees].filter(id => id !== SELF_ID)
  // With nobody but the user present, the division below would be 0 / 0.
  if (others.length === 0) return 0
  // Attendees of other meetings linked to the project, and its members. This meeting is left out,
  // or its own earlier link would vouch for its attendees.
  const people = db.column(
    `SELECT entity_id FROM meeting_projects JOIN meeting_entities USING (meeting_id)
     WHERE project_id = ? AND status = 'active' AND meeting_id <> ? AND role = 'attendee'
     UNION SELECT from_id FROM relations WHERE to_id = ? AND type = 'member_of' AND status = 'active'`,
    projectId,
    meetingId,
    projectId,
  )
  return others.filter(id => people.includes(id)).length / others.length
}
