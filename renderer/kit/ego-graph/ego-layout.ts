/*
 * Turns a list of neighbours into coordinates, radii and line widths for a drawing, without
 * touching the list itself. The strongest are picked first, then grouped by kind and spread evenly
 * around the centre.
 */
import { JAPANESE } from '../../../common/scripts.ts'
export interface EgoNeighbor {
  id: string
  label: string
  kind: string
  /** Higher is closer. */
  strength: number
  /** Why the two are connected. */
  reasons: string[]
}

export interface EgoKind {
  id: string
  color: string
  label: string
}

interface EgoLayout<Neighbor> {
  nodes: Array<Neighbor & { x: number; y: number; r: number; width: number }>
  hidden: number
  center: { x: number; y: number; r: number }
  width: number
  height: number
}

interface EgoLayoutOptions {
  kindOrder: readonly string[]
  width?: number
  height?: number
  cap?: number
}

/** Places the strongest neighbours on an ellipse, clockwise from the top and grouped by kind. */
export function egoLayout<Neighbor extends EgoNeighbor>(
  neighbors: readonly Neighbor[],
  { kindOrder, width = 720, height = 520, cap = 12 }: EgoLayoutOptions,
): EgoLayout<Neighbor> {
  // Kinds that are not listed share the last rank.
  const kindRank = ({ kind }: Neighbor) =>
    kindOrder.includes(kind) ? kindOrder.indexOf(kind) : kindOrder.length
  // The cut comes before the grouping, so it drops the weakest and not the last kinds. The second
  // sort is stable and keeps the order by strength within a kind.
  const shown = neighbors
    .toSorted((a, b) => b.strength - a.strength || a.label.localeCompare(b.label))
    .slice(0, cap)
    .sort((a, b) => kindRank(a) - kindRank(b))
  // At least 1, which rules out a division by zero; a strongest neighbour of 0.5 therefore gets
  // radius 21, not 24.
  const scale = Math.max(1, ...shown.map(({ strength }) => strength))
  const center = { x: width / 2, y: height / 2, r: 34 }
  const nodes = shown.map((neighbor, i) => {
    const angle = -Math.PI / 2 + (i * 2 * Math.PI) / shown.length
    const share = Math.max(0, neighbor.strength) / scale
    return {
      ...neighbor,
      x: Math.round(center.x + (center.x - 70) * Math.cos(angle)),
      y: Math.round(center.y + (center.y - 62) * Math.sin(angle)),
      r: Math.round(18 + 6 * share),
      width: Math.round(15 + 35 * share) / 10,
    }
  })
  return { nodes, hidden: neighbors.length - nodes.length, center, width, height }
}

export function egoShortLabel(label: string): string {
  const limit = JAPANESE.test(label) ? 8 : 14
  // Split by code points, so that a cut never halves a surrogate pair.
  const characters = [...label]
  return characters.length > limit ? `${characters.slice(0, limit - 1).join('')}…` : label
}
