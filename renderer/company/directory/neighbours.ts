/*
 * Turns the edges of a subject graph into one entry per neighbour, with a summed strength and the
 * reasons behind it. neighboursOf walks the edges, picks the other end of those that touch the
 * subject, and asks weigh for the points and wording of each.
 */
import { contactRoleEdgeKinds, type SubjectGraph } from '../../../common/company/directory.ts'
import { pickLocalizedName } from '../../../common/company/directory-search.ts'
import type { SubjectKind } from '../../../common/company/ids.ts'
import type { UiLanguage } from '../../../common/text-lookup.ts'
import type { Translate } from '../../texts/language.tsx'

interface EgoNeighbour {
  id: string
  label: string
  kind: SubjectKind
  strength: number
  reasons: string[]
}

/**
 * Points are fixed per edge kind, except for met_with, where the edge's own weight counts. Kinds
 * found in contactRoleEdgeKinds are handled before the switch, since their text key is built from
 * the kind itself.
 */
function weigh(
  { kind, weight, from }: SubjectGraph['edges'][number],
  subjectId: string,
  t: Translate,
): [points: number, reason: string] {
  const role = contactRoleEdgeKinds.find(each => each === kind)
  if (role) return [3, t(`company.dir.roles.${role}`)]
  switch (kind) {
    case 'met_with':
      return [weight, t(weight === 1 ? 'company.dir.ego.metOne' : 'company.dir.ego.met', { n: weight })]
    case 'owns_account':
      return [3, t('company.dir.ego.accountOwner')]
    case 'owns_relationship':
      return [3, t('company.dir.ego.relationshipOwner')]
    case 'reports_to':
      // Direction matters here: an edge that starts at the subject points to their manager, one
      // that ends there comes from somebody who reports to them.
      return [2, t(from === subjectId ? 'company.dir.ego.theirManager' : 'company.dir.ego.reportsToThem')]
    case 'works_at':
      return [1, t('company.dir.ego.sameCompany')]
    default:
      return [1, t('company.dir.edges.other')]
  }
}

/** Everybody whom an edge joins to the subject, with the sum of those edges. */
export function neighboursOf(
  graph: SubjectGraph,
  subjectId: string,
  t: Translate,
  language: UiLanguage,
): EgoNeighbour[] {
  const nodes = new Map(graph.nodes.map(node => [node.id, node]))
  const neighbours = new Map<string, EgoNeighbour>()
  for (const edge of graph.edges) {
    const node = edge.from === subjectId ? nodes.get(edge.to) : edge.to === subjectId && nodes.get(edge.from)
    // Skips edges that don't touch the subject, edges whose other end has no node, and an edge
    // from the subject to itself.
    if (!node || node.id === subjectId) continue
    const { id, type: kind } = node
    // A second edge adds to the entry of the first: met_with of weight 4 plus works_at gives
    // strength 5 and two reasons. The Set drops a reason that is worded the same.
    const { strength = 0, reasons = [] } = neighbours.get(id) ?? {}
    const [points, reason] = weigh(edge, subjectId, t)
    const label = pickLocalizedName(language, node.name_ja, node.name_en)
    neighbours.set(id, {
      id,
      kind,
      label,
      strength: strength + points,
      reasons: [...new Set([...reasons, reason])],
    })
  }
  return [...neighbours.values()]
}
