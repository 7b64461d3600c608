/*
 * Turns the edges of the contact graph that touch one root node into a list of its direct
 * neighbours. Edges are grouped by the node at their other end, and each group is folded into a
 * summed strength and a set of distinct reasons.
 */
import type { EgoNeighbor } from '../../kit/ego-graph/ego-layout.ts'
import type { Translate } from '../../texts/language.tsx'
import type { GraphEdge, GraphNode, VaultGraphModel } from '../model/graph.ts'

/** The nodes one step from the root, each with how close it is and why. */
export function egoNeighbors(
  { nodes, edges }: VaultGraphModel,
  root: GraphNode,
  t: Translate,
): Array<EgoNeighbor & { sourceId: string }> {
  // Exactly one end must be the root: this drops edges between other nodes as well as loops on the
  // root, which therefore never becomes its own neighbour.
  const edgesByNeighbor = Map.groupBy(
    edges.filter(({ source, target }) => (source === root.id) !== (target === root.id)),
    ({ source, target }) => (source === root.id ? target : source),
  )
  return nodes.flatMap(({ id, sourceId, label, type }) => {
    const ties = edgesByNeighbor.get(id)?.map(edge => tieOf(edge, t))
    if (!ties) return []
    return {
      id,
      sourceId,
      label: label ?? '',
      kind: type === 'person' || type === 'meeting' ? type : 'org',
      strength: ties.reduce((sum, { strength }) => sum + strength, 0),
      reasons: [...new Set(ties.map(({ reason }) => reason))],
    }
  })
}

function tieOf(
  { kind, weight, relationType }: GraphEdge,
  t: Translate,
): { strength: number; reason: string } {
  // Three shared meetings, a relationship and a mention add up to 3 + 3 + 0.5 = 6.5.
  switch (kind) {
    case 'sharedMeeting':
      return {
        strength: weight,
        reason: weight === 1 ? t('graph.egoMetOne') : t('graph.egoMet', { n: weight }),
      }
    case 'relationship':
      // Turns works_at into "works at"; a missing or empty type gets the general text.
      return { strength: 3, reason: relationType?.replaceAll('_', ' ') || t('graph.egoRelated') }
    case 'attended':
      return { strength: 1, reason: t('graph.egoAttended') }
    case 'mentioned':
      return { strength: 0.5, reason: t('graph.egoMentioned') }
  }
}
