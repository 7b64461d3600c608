/*
 * Sets how the engine draws nodes, labels, links and hit areas. `paintGraph` works out colours,
 * sizes and the order of labels once per call and leaves them in closures that the engine runs for
 * every frame. It must therefore be called again after the graph, the display settings or the
 * hovered node change. Labels are drawn after the rest of the frame, in order of importance, and
 * one that finds no room is left out.
 */
import type ForceGraph from 'force-graph'
import { type EngineLink, type EngineNode, hashId } from './engine-data.ts'
import type { DisplaySettings } from './settings.ts'

export type Engine = ForceGraph<EngineNode, EngineLink>

interface Hover {
  id: string
  neighbors: ReadonlySet<string>
}

const DIMMED = 0.16
/**
 * Up to this many nodes, labels appear at half the usual zoom; up to this many shown labels, they
 * also keep clear of the discs.
 */
const FEW_NODES = 40
const MAX_LABEL_LENGTH = 28
/** More don't fit on a canvas, and placing them takes time in every frame. */
const MOST_LABELS = 300
const DASH = [3, 3]

/** Gives the engine its painters, which also makes it redraw. */
export function paintGraph(
  engine: Engine,
  { groupMode, nodeSize, linkThickness, labelFade }: DisplaySettings,
  hover: Hover | null,
): void {
  // A new reader for each call, so a changed theme is picked up at the next paint.
  const color = tokenReader()
  // The root keeps well-connected nodes from dwarfing the others: with base 5 and node size 1, a
  // metric of 3 gives 10 and a metric of 15 gives 15.
  const radius = (node: EngineNode, base: number) => (base + Math.sqrt(node.sizeMetric + 1) * 2.5) * nodeSize
  // a small graph has room for its labels even when all of it is in view
  const labelZoom = (1.9 - 1.5 * labelFade) * (engine.graphData().nodes.length <= FEW_NODES ? 0.5 : 1)

  const nodeColor = ({ groups, isSelf, type }: EngineNode) => {
    // The first organisation decides the colour, and hashing its id gives the same hue in every
    // session. A node without one falls through to the colour of its type.
    const [organizationId] = groups.organizationIds
    if (groupMode === 'organization' && organizationId) return `hsl(${hashId(organizationId) % 360} 58% 48%)`
    if (groupMode === 'recent') return color(groups.recentMeeting ? '--graph-self' : '--graph-muted')
    return color(`--graph-${isSelf ? 'self' : type}`)
  }
  // An end is an id until the engine has replaced it by the node object.
  const isHovered = (end: string | EngineNode) => (typeof end === 'string' ? end : end.id) === hover?.id

  const alphaOf = (node: EngineNode) =>
    !hover || isHovered(node) || hover.neighbors.has(node.id) ? 1 : DIMMED
  // Sort rank: 2 for the hovered node, 1 for the user's own, 3 if both are the same, else 0.
  const isFirst = (node: EngineNode) => Number(isHovered(node)) * 2 + Number(node.isSelf)
  // Sorted here and not in each frame. `filter` makes a new array, so the engine's list keeps its
  // order, but the nodes are the same objects and their positions stay current.
  const labelled = engine
    .graphData()
    .nodes.filter(({ label }) => label)
    .sort((a, b) => isFirst(b) - isFirst(a) || alphaOf(b) - alphaOf(a) || b.sizeMetric - a.sizeMetric)

  engine
    .nodeCanvasObject((node, context) => {
      const r = radius(node, 5)
      context.globalAlpha = alphaOf(node)
      // Drawn under the disc and 4 units wider, so it shows as a ring.
      if (isHovered(node)) fillDisc(context, node, r + 4, color('--graph-halo'))
      fillDisc(context, node, r, nodeColor(node))
      context.globalAlpha = 1
    })
    .onRenderFramePost((context, zoom) => {
      // In graph units, which the canvas scales by the zoom. From zoom 0.75 upwards the text stays
      // 12 pixels high; at 0.5 it is 16 units, so 8 pixels.
      const size = 12 / Math.max(0.75, zoom)
      context.textAlign = 'left'
      context.textBaseline = 'top'
      context.lineJoin = 'round'
      context.lineWidth = size / 4
      context.strokeStyle = color('--surface')
      context.fillStyle = color('--text')
      const view = viewOf(context)
      // With a label fade of 0.5, labels appear from zoom 1.15, or from 0.575 in a small graph.
      // The list is sorted already, so the cut keeps the most important ones.
      const shown = labelled
        .filter(node => (isHovered(node) || zoom >= labelZoom) && overlap(discBox(node, 0), view))
        .slice(0, MOST_LABELS)
      // Every label is tested against every disc, which would cost too much per frame with many
      // nodes.
      const discs = shown.length <= FEW_NODES ? shown.map(node => discBox(node, radius(node, 5))) : []
      const placed: Box[] = []
      for (const node of shown) {
        context.font = `${isHovered(node) ? 600 : 400} ${size}px ${color('--font')}`
        const text = shortLabel(node.label ?? '')
        const { width } = context.measureText(text)
        const spots = labelSpots(node, radius(node, 5) + 4, width, size).map(spot => intoView(spot, view))
        const isFree = (spot: Box) => !placed.some(box => overlap(box, spot))
        // Best is a spot clear of labels and discs, then one clear of labels alone.
        const spot =
          spots.find(spot => isFree(spot) && !discs.some(disc => overlap(disc, spot))) ??
          spots.find(isFree) ??
          (isHovered(node) ? spots[0] : undefined)
        if (!spot) continue
        placed.push(spot)
        context.globalAlpha = alphaOf(node)
        // The outline in the surface colour goes first, so the text stays readable over links and
        // its own strokes aren't covered.
        context.strokeText(text, spot.left, spot.top)
        context.fillText(text, spot.left, spot.top)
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

interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

/**
 * Boxes that merely touch don't overlap. A box without size, as from a radius of 0, tests whether
 * a point lies inside.
 */
const overlap = (a: Box, b: Box) =>
  a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom

const discBox = ({ x, y }: EngineNode, r: number): Box => ({
  left: x - r,
  top: y - r,
  right: x + r,
  bottom: y + r,
})

/** Below the node, or else above it or beside it. */
function labelSpots({ x, y }: EngineNode, distance: number, width: number, height: number): Box[] {
  return [
    [x - width / 2, y + distance],
    [x - width / 2, y - distance - height],
    [x + distance, y - height / 2],
    [x - distance - width, y - height / 2],
  ].map(([left = 0, top = 0]) => ({ left, top, right: left + width, bottom: top + height }))
}

/** A label at the edge would be cut off. */
function intoView(label: Box, { left, right }: Box): Box {
  // The right edge matters only when the left needs no shift, so a label wider than the view keeps
  // its beginning visible. Height is left alone.
  const shift = Math.max(left - label.left, 0) || Math.min(right - label.right, 0)
  return { ...label, left: label.left + shift, right: label.right + shift }
}

/** The part of the graph that the canvas shows. */
function viewOf(context: CanvasRenderingContext2D): Box {
  // Undoes the canvas transform. With scale 2, an offset of 400 and a width of 800, the view runs
  // from -200 to 200.
  const { a: scale, e, f } = context.getTransform()
  const { width, height } = context.canvas
  return { left: -e / scale, top: -f / scale, right: (width - e) / scale, bottom: (height - f) / scale }
}

/** An element, since the engine would read a string as markup. */
export function tooltipOf({ label }: EngineNode): HTMLElement | '' {
  return label ? Object.assign(document.createElement('bdi'), { textContent: label }) : ''
}

/** The tooltip has the whole text. */
function shortLabel(label: string): string {
  // Split by code points, so a cut can't fall inside a surrogate pair. A label of 30 becomes 27
  // and the ellipsis.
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
  // The cache lives as long as the reader, which saves a style lookup for each node in each frame.
  const style = getComputedStyle(document.documentElement)
  const cache: Record<string, string> = {}
  return name => (cache[name] ??= style.getPropertyValue(name))
}
