/*
 * Scores projects for a meeting from the recent words and from the earlier meetings of the people
 * present, and settles on one only when it stands out. One query gathers attendance per project,
 * then the listed projects are matched against the speech and scored together with it.
 * activeProjectOf relies on the best-first order of that result.
 */
import { DAY_MS } from '../../../common/clock.ts'
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import type { ProjectGuess } from '../../../common/memory/live.ts'
import type { ReadContext } from '../context/context.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import { dayOf } from '../db/times.ts'
import { listEntityRows, rowAliases } from '../rows/entities.ts'
import { containsName } from '../rules/name-in-text.ts'
import { roundScore } from '../search/names/candidates.ts'

const CLEAR_LEAD = 0.1

/** The projects that a meeting may be about, best first: by what is said and by who is there (without the user). */
export function guessMeetingProject(
  { db }: ReadContext,
  personIds: readonly string[],
  recentText: string,
): ProjectGuess[] {
  const activity = db.all<{ id: string; members: number; last: string }>(
    `SELECT p.project_id AS id, COUNT(DISTINCT e.entity_id) AS members, MAX(m.date) AS last
     FROM meeting_entities e JOIN meeting_projects p ON p.meeting_id = e.meeting_id JOIN meetings m ON m.id = e.meeting_id
     WHERE e.entity_id IN ${ID_LIST} AND e.role = 'attendee' AND p.status = 'active' AND m.excluded = 0
     GROUP BY p.project_id`,
    idList(personIds),
  )
  const spoken = normalizeNameKey(recentText)
  return listEntityRows(db, { kind: 'project' })
    .flatMap(project => {
      // A key under three characters would turn up in ordinary talk by chance.
      const isMentioned = [project.name, ...rowAliases(project)]
        .map(normalizeNameKey)
        .some(key => key.length >= 3 && containsName(spoken, key))
      const { members = 0, last = null } = activity.find(({ id }) => id === project.id) ?? {}
      if (!isMentioned && members === 0) return []
      const age = last ? (Date.now() - Date.parse(last)) / DAY_MS : 365
      // With a mention, 2 of 4 people and a last meeting 30 days ago: 0.5 + 0.2 + 0.24 + 0.1 =
      // 1.04, so a score may pass 1. A future date counts as today, and one that can't be parsed
      // adds nothing.
      const score =
        (isMentioned ? 0.5 : 0) +
        0.4 * (members / (personIds.length || 1)) +
        0.4 * (Math.exp(-Math.max(0, age) / 60) || 0) +
        (members >= 2 ? 0.1 : 0)
      const reasons = [
        isMentioned ? 'mentioned' : '',
        members > 0 ? `${members} participants` : '',
        last ? `last activity ${dayOf(last)}` : '',
      ]
      return {
        projectId: project.id,
        name: project.name,
        score: roundScore(score),
        reasons: reasons.filter(Boolean),
      }
    })
    .sort((a, b) => b.score - a.score)
    .slice(0, 5)
}

/** The best guess, when it clearly leads. */
export function activeProjectOf([best, second]: readonly ProjectGuess[]): string | null {
  // A lone guess wins whatever its score. The difference is rounded because 0.6 - 0.5 gives
  // 0.09999999999999998, which would miss the lead.
  return best && (!second || roundScore(best.score - second.score) >= CLEAR_LEAD) ? best.projectId : null
}
