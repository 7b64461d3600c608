/*
 * Runs the force-graph engine in a host element and decides when it lays out, paints, moves its
 * camera and sleeps. `show` hands it a new graph, after saving where the old nodes were, and the
 * setters pass on display and forces. Hovering, highlighting and display changes all end in
 * `#paint`, and the camera follows the nodes through `#fit` until the user steers. `#wake`
 * restarts the animation and a timer pauses it again after a quiet spell. Call `destroy` when the
 * host goes away, since it stops the observer, listeners and timers.
 */
import ForceGraph from 'force-graph'
import { adjacency, type GraphNode, type VaultGraphModel } from '../model/graph.ts'
import { type Point, toForceGraphData } from './engine-data.ts'
import { type Engine, paintGraph, tooltipOf } from './painting.ts'
import { DEFAULT_DISPLAY, type DisplaySettings, type ForceSettings, forceStrengths } from './settings.ts'

export interface GraphCanvasOptions {
  /** Where each node was last seen. It outlives the canvas. */
  positions: Map<string, Point>
  /**
   * The layout doesn't run: nodes are pinned where they start, can't be dragged, and the camera
   * jumps instead of gliding.
   */
  reducedMotion: boolean
  localRootId?: string
  onOpenNode: (node: GraphNode) => void
  onNodeMenu: (node: GraphNode, at: Point) => void
  onSharedMeetings: (meetingIds: string[]) => void
}

const FIT_MARGIN = 48
/** A single node would otherwise fill the canvas. */
const MAX_FIT_ZOOM = 2
/**
 * Also the delay after which `show` fits a local picture once more, when its layout has had time
 * to settle.
 */
const LOCAL_COOLDOWN_MS = 900
/** Longer than the engine takes to renew its hit areas after a change. */
const IDLE_MS = 1200

/**
 * The force-directed picture in a host element. The engine asks for every animation frame even when nothing moves,
 * so it is paused at rest and woken by the pointer and by every change.
 */
export class GraphCanvas {
  readonly #engine: Engine
  readonly #options: GraphCanvasOptions
  readonly #resizing: ResizeObserver
  readonly #listening = new AbortController()
  #display = DEFAULT_DISPLAY
  #neighbors = new Map<string, string[]>()
  /**
   * Set by the pointer and by `highlight` alike; the latest call wins.
   */
  #hoveredId: string | null = null
  /** The user has taken over the camera. */
  #isSteered = false
  #lastActiveAt = 0
  /**
   * Undefined while the engine is paused, which is how `#wake` knows that it must resume it.
   */
  #idleTimer: number | undefined
  #fitTimer: number | undefined

  constructor(host: HTMLElement, options: GraphCanvasOptions) {
    this.#options = options
    const { reducedMotion, localRootId } = options
    const engine: Engine = new ForceGraph(host)
    this.#engine = engine
    engine
      .warmupTicks(0)
      .cooldownTicks(reducedMotion ? 0 : localRootId ? 60 : 120)
      .cooldownTime(localRootId ? LOCAL_COOLDOWN_MS : 5000)
      .enableNodeDrag(!reducedMotion)
      .nodeLabel(tooltipOf)
      .linkLabel(() => '')
      .onNodeClick(options.onOpenNode)
      .onNodeRightClick((node, event) => options.onNodeMenu(node, { x: event.clientX, y: event.clientY }))
      .onNodeHover(node => {
        this.#hoveredId = node?.id ?? null
        this.#paint()
      })
      .onLinkClick(({ kind, meetingIds }) => {
        // Hands out a copy, so the receiver can't change the edge's own list.
        if (kind === 'sharedMeeting') options.onSharedMeetings([...meetingIds])
      })
      .onEngineTick(() => {
        // With a steered camera no `#fit` follows to keep the engine awake, so the tick itself
        // counts as activity. Otherwise a layout that is still moving could be paused.
        this.#lastActiveAt = performance.now()
        if (!this.#isSteered) this.#fit()
      })
      .onEngineStop(() => {
        // A local picture is fitted once it has settled, even if the user has moved the camera.
        if (localRootId || !this.#isSteered) this.#fit()
      })

    const resize = () => {
      // A hidden or collapsed host measures 0, so the size is kept at 1 or more.
      engine.width(Math.max(1, host.clientWidth)).height(Math.max(1, host.clientHeight))
      if (!this.#isSteered) this.#fit()
      this.#wake()
    }
    resize()
    this.#resizing = new ResizeObserver(resize)
    this.#resizing.observe(host)
    for (const type of ['pointermove', 'pointerdown', 'wheel']) {
      host.addEventListener(
        type,
        () => {
          // Moving the pointer just wakes the engine, while a press or the wheel also stops the
          // automatic fitting. Listening in the capture phase means this runs before the canvas's
          // own handlers.
          this.#isSteered ||= type !== 'pointermove'
          this.#wake()
        },
        {
          capture: true,
          passive: true,
          signal: this.#listening.signal,
        },
      )
    }
  }

  show(graph: VaultGraphModel): void {
    const { positions, reducedMotion, localRootId } = this.#options
    // Must come before `graphData` replaces the nodes, or those on screen would jump back to an
    // older or seeded position.
    this.#rememberPositions()
    this.#neighbors = adjacency(graph.edges)
    // A node that has left the graph gets no event for the pointer leaving it, and everything else
    // would stay dimmed.
    if (!graph.nodes.some(({ id }) => id === this.#hoveredId)) this.#hoveredId = null
    this.#engine.graphData(toForceGraphData(graph, positions, reducedMotion, localRootId))
    this.#paint()

    // `toForceGraphData` places the root at 0, 0, so this centres on the root.
    if (localRootId) this.#engine.centerAt(0, 0, reducedMotion ? 0 : 250)
    if (localRootId && !reducedMotion) this.#fit()
    // A timer from an earlier graph would otherwise fit the camera at the wrong moment for this
    // one.
    clearTimeout(this.#fitTimer)
    if (reducedMotion || localRootId)
      this.#fitTimer = window.setTimeout(() => this.#fit(), reducedMotion ? 50 : LOCAL_COOLDOWN_MS)
  }

  /** Shows one node and its neighbours as if it were pointed at. */
  highlight(id: string | null): void {
    this.#hoveredId = id
    this.#paint()
  }

  zoomBy(factor: number): void {
    this.#isSteered = true
    this.#engine.zoom(this.#engine.zoom() * factor, this.#options.reducedMotion ? 0 : 150)
    this.#wake()
  }

  /** The picture follows its nodes again. */
  showAll(): void {
    this.#isSteered = false
    this.#fit()
  }

  setDisplay(display: DisplaySettings): void {
    this.#display = display
    this.#paint()
  }

  setForces(settings: ForceSettings): void {
    const engine = this.#engine
    const { charge, link, linkDistance, center } = forceStrengths(
      settings,
      Boolean(this.#options.localRootId),
    )
    engine.d3Force('charge')?.strength(charge)
    engine.d3Force('link')?.distance(linkDistance).strength(link)
    engine.d3Force('center')?.strength(center)
    engine.d3Force('gravity', gravity(center))
    // Pinned nodes wouldn't move under new forces, so there is nothing to reheat with reduced
    // motion.
    if (!this.#options.reducedMotion) engine.d3ReheatSimulation()
    this.#wake()
  }

  destroy(): void {
    this.#rememberPositions()
    this.#resizing.disconnect()
    this.#listening.abort()
    clearInterval(this.#idleTimer)
    clearTimeout(this.#fitTimer)
    this.#engine._destructor()
  }

  #paint(): void {
    // Null dims nothing. A node without neighbours gets an empty set and stays bright alone.
    const id = this.#hoveredId
    paintGraph(
      this.#engine,
      this.#display,
      id === null ? null : { id, neighbors: new Set(this.#neighbors.get(id)) },
    )
    this.#wake()
  }

  #fit(): void {
    const engine = this.#engine
    if (engine.graphData().nodes.length === 0) return
    engine.zoomToFit(0, FIT_MARGIN)
    // `zoomToFit` has no upper limit here, so its result is capped afterwards.
    if (engine.zoom() > MAX_FIT_ZOOM) engine.zoom(MAX_FIT_ZOOM)
    this.#wake()
  }

  #wake(): void {
    this.#lastActiveAt = performance.now()
    // One timer at a time: while it runs, a further call just moves `#lastActiveAt`. The check
    // comes every 300 ms, so the pause follows about 1200 to 1500 ms after the last activity.
    if (this.#idleTimer !== undefined) return
    this.#idleTimer = window.setInterval(() => {
      if (performance.now() - this.#lastActiveAt < IDLE_MS) return
      clearInterval(this.#idleTimer)
      this.#idleTimer = undefined
      this.#engine.pauseAnimation()
    }, IDLE_MS / 4)
    this.#engine.resumeAnimation()
  }

  #rememberPositions(): void {
    // A node that has no finite coordinates yet must not overwrite a good remembered position.
    for (const { id, x, y } of this.#engine.graphData().nodes) {
      if (Number.isFinite(x) && Number.isFinite(y)) this.#options.positions.set(id, { x, y })
    }
  }
}

/** The engine's own centre force only moves the whole picture, so unconnected nodes would drift far away. */
function gravity(strength: number) {
  // Follows the d3 force protocol: the simulation hands over its nodes through `initialize` and
  // then calls the function at each tick. With strength 0.08 and alpha 1, a node at x = 100 loses
  // 8 from its `vx`.
  let nodes: Array<Partial<Record<'x' | 'y' | 'vx' | 'vy', number>>> = []
  const pull = (alpha: number) => {
    for (const node of nodes) {
      node.vx = (node.vx ?? 0) - (node.x ?? 0) * strength * alpha
      node.vy = (node.vy ?? 0) - (node.y ?? 0) * strength * alpha
    }
  }
  pull.initialize = (all: typeof nodes) => {
    nodes = all
  }
  return pull
}
