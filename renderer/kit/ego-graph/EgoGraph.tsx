/*
 * Draws one subject and its neighbours as an SVG, at the places that egoLayout works out. Hovering
 * or focusing a neighbour stores its id, and from that each render derives which node and line
 * stand out and which are dimmed. With `onOpen`, neighbours also act as buttons for mouse and
 * keyboard. Without neighbours the empty label replaces the drawing, while the legend stays.
 */
import { type KeyboardEvent, useMemo, useState } from 'react'
import { initialsOf } from '../../../common/initials.ts'
import styles from './EgoGraph.module.css'
import { type EgoKind, type EgoNeighbor, egoLayout, egoShortLabel } from './ego-layout.ts'

interface EgoGraphProps {
  center: { label: string; kind: string }
  neighbors: readonly EgoNeighbor[]
  /** In ring order. The legend names the first three. */
  kinds: readonly EgoKind[]
  /**
   * Left out, the neighbours still react to the pointer but take no role, tab stop or press.
   */
  onOpen?: (id: string, kind: string) => void
  moreLabel: (hidden: number) => string
  emptyLabel: string
  ariaLabel: string
}

/** One subject in the middle, and its closest connections around it. */
export function EgoGraph({
  center,
  neighbors,
  kinds,
  onOpen,
  moreLabel,
  emptyLabel,
  ariaLabel,
}: EgoGraphProps) {
  // Compared by identity: a parent that builds `neighbors` or `kinds` anew for each render has the
  // layout computed each time.
  const layout = useMemo(
    () => egoLayout(neighbors, { kindOrder: kinds.map(({ id }) => id) }),
    [neighbors, kinds],
  )
  // An id and not the node, because every new layout makes new node objects.
  const [pointedId, setPointedId] = useState<string | null>(null)
  const { nodes, hidden, center: middle } = layout
  // Undefined as well when the pointed neighbour has dropped out of the layout, so that nothing
  // stays dimmed.
  const pointed = nodes.find(({ id }) => id === pointedId)
  // A kind that is not in `kinds` gets the fallback colour; this goes for the centre, too.
  const colorOf = (kind: string) => kinds.find(({ id }) => id === kind)?.color ?? 'var(--graph-person)'
  // Undefined while nothing is pointed at, which leaves the attribute off. Comparing by identity
  // works because `pointed` comes from the same `nodes`.
  const stateOf = (node: EgoNeighbor) => pointed && (node === pointed ? 'pointed' : 'dimmed')
  const buttonProps = ({ id, kind }: EgoNeighbor) =>
    onOpen && {
      role: 'button',
      tabIndex: 0,
      onClick: () => onOpen(id, kind),
      onKeyDown: (event: KeyboardEvent) => {
        // An SVG group has no key handling of its own, so Enter and Space are both answered here.
        if (event.key !== 'Enter' && event.key !== ' ') return
        // Else Space would also scroll the page.
        event.preventDefault()
        onOpen(id, kind)
      },
    }

  // SVG paints in document order: the lines come first so that the circles cover their ends. A
  // pointed node of radius 24 gets a halo of radius 31 behind it, and its line grows by 1.
  return (
    <div>
      {nodes.length === 0 ? (
        <p className={styles.empty}>{emptyLabel}</p>
      ) : (
        <div className={styles.drawing}>
          <svg viewBox={`0 0 ${layout.width} ${layout.height}`} role="img" aria-label={ariaLabel}>
            {nodes.map(node => (
              <line
                key={node.id}
                className={styles.line}
                data-state={stateOf(node)}
                x1={middle.x}
                y1={middle.y}
                x2={node.x}
                y2={node.y}
                strokeWidth={node.width + (node === pointed ? 1 : 0)}
              />
            ))}
            <g transform={`translate(${middle.x} ${middle.y})`} style={{ fill: colorOf(center.kind) }}>
              <circle r={middle.r + 9} opacity={0.16} />
              <circle r={middle.r} />
              <text className={styles.initials} y={5} fontSize={15}>
                {initialsOf(center.label)}
              </text>
              <text className={styles.caption} y={middle.r + 22} fontSize={13} fontWeight={600}>
                {egoShortLabel(center.label)}
              </text>
            </g>
            {nodes.map(node => (
              // biome-ignore lint/a11y/noStaticElementInteractions: it is a button whenever it can be opened
              <g
                key={node.id}
                className={styles.neighbor}
                data-state={stateOf(node)}
                transform={`translate(${node.x} ${node.y})`}
                style={{ fill: colorOf(node.kind) }}
                aria-label={[node.label, ...node.reasons].join(', ')}
                onMouseEnter={() => setPointedId(node.id)}
                onMouseLeave={() => setPointedId(null)}
                onFocus={() => setPointedId(node.id)}
                onBlur={() => setPointedId(null)}
                {...buttonProps(node)}
              >
                <title>{[node.label, ...node.reasons].join('\n')}</title>
                {node === pointed && <circle r={node.r + 7} opacity={0.18} />}
                <circle r={node.r} />
                <text className={styles.initials} y={4} fontSize={11}>
                  {initialsOf(node.label)}
                </text>
                <text className={styles.caption} y={node.r + 15} fontSize={11.5} fillOpacity={0.8}>
                  {egoShortLabel(node.label)}
                </text>
              </g>
            ))}
          </svg>
          {hidden > 0 && <span className={styles.more}>{moreLabel(hidden)}</span>}
        </div>
      )}
      <ul className={styles.legend}>
        {kinds.slice(0, 3).map(({ id, color, label }) => (
          <li key={id}>
            <span style={{ background: color }} />
            {label}
          </li>
        ))}
      </ul>
    </div>
  )
}
