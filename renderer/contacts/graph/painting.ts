import type ForceGraph from 'force-graph'
import { type EngineLink, type EngineNode, hashId } from './engine-data.ts'
import type { DisplaySettings } from './settings.ts'

export type Engine = ForceGraph<EngineNode, EngineLink>

export interface Hover {
  id: string
  neighbors: ReadonlySet<string>
}

const DIMMED = 0.16
const FEW_NODES = 40
const MAX_LABEL_LENGTH = 28
const DASH = [3, 3]

/** Gives the engine its painters, which also makes it redraw. */
export function paintGraph(
  engine: Engine,
  { groupMode, nodeSize, linkThickness, labelFade }: DisplaySettings,
  hover: Hover | null,
): void {
  const color = tokenReader()
  const radius = (node: EngineNode, base: number) => (base + Math.sqrt(node.sizeMetric + 1) * 2.5) * nodeSize
  // a small graph has room for its labels even when all of it is in view
  const labelZoom = (1.9 - 1.5 * labelFade) * (engine.graphData().nodes.length <= FEW_NODES ? 0.5 : 1)

  const nodeColor = ({ groups, isSelf, type }: EngineNode) => {
    const [organizationId] = groups.organizationIds
    if (groupMode === 'organization' && organizationId) return `hsl(${hashId(organizationId) % 360} 58% 48%)`
    if (groupMode === 'recent') return color(groups.recentMeeting ? '--graph-self' : '--graph-muted')
    return color(`--graph-${isSelf ? 'self' : type === 'project' ? 'meeting' : type}`)
  }
  const isHovered = (end: string | EngineNode) => (typeof end === 'string' ? end : end.id) === hover?.id

  engine
    .nodeCanvasObject((node, context, zoom) => {
      const r = radius(node, 5)
      const hovered = isHovered(node)
      context.globalAlpha = !hover || hovered || hover.neighbors.has(node.id) ? 1 : DIMMED
      if (hovered) fillDisc(context, node, r + 4, color('--graph-halo'))
      fillDisc(context, node, r, nodeColor(node))
      if (node.label && (hovered || zoom >= labelZoom)) {
        context.font = `${hovered ? 600 : 400} ${12 / Math.max(0.75, zoom)}px ${color('--font')}`
        context.fillStyle = color('--text')
        context.textAlign = 'center'
        context.textBaseline = 'top'
        context.fillText(shortLabel(node.label), node.x, node.y + r + 4)
      }
      context.globalAlpha = 1
    })
    .nodePointerAreaPaint((node, hitColor, context) => fillDisc(context, node, radius(node, 7), hitColor))
    .linkWidth(({ weight }) => Math.max(0.5, Math.sqrt(weight)) * linkThickness)
    .linkLineDash(({ kind }) => (kind === 'mentioned' ? DASH : null))
    .linkColor(({ source, target }) =>
      color(
        !hover
          ? '--graph-link'
          : isHovered(source) || isHovered(target)
            ? '--graph-link-active'
            : '--graph-link-dimmed',
      ),
    )
}

/** An element, since the engine would read a string as markup. */
export function tooltipOf({ label }: EngineNode): HTMLElement | '' {
  return label ? Object.assign(document.createElement('bdi'), { textContent: label }) : ''
}

/** The tooltip has the whole text. */
function shortLabel(label: string): string {
  const characters = [...label]
  return characters.length > MAX_LABEL_LENGTH
    ? `${characters.slice(0, MAX_LABEL_LENGTH - 1).join('')}…`
    : label
}

function fillDisc(
  context: CanvasRenderingContext2D,
  { x, y }: EngineNode,
  radius: number,
  color: string,
): void {
  context.beginPath()
  context.arc(x, y, radius, 0, 2 * Math.PI)
  context.fillStyle = color
  context.fill()
}

/** A canvas can't use custom properties itself. */
function tokenReader(): (name: string) => string {
  const style = getComputedStyle(document.documentElement)
  const cache: Record<string, string> = {}
  return name => (cache[name] ??= style.getPropertyValue(name))
}
