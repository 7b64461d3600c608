import { findGraphNode, type GraphEdge, type GraphNode, type VaultGraphModel } from '../model/graph.ts'

export interface Point {
  x: number
  y: number
}

export type EngineNode = GraphNode & Point & { fx?: number; fy?: number }
/** The engine replaces the ids at both ends by the nodes. */
export type EngineLink = Omit<GraphEdge, 'source' | 'target'> &
  Record<'source' | 'target', string | EngineNode>

/** 32-bit FNV-1a over whole code points. */
export function hashId(id: string): number {
  let hash = 2166136261
  for (const character of id) hash = Math.imul(hash ^ (character.codePointAt(0) ?? 0), 16777619)
  return hash >>> 0
}

/** The same data always starts as the same picture. */
export function graphSeedPosition(id: string): Point {
  const hash = hashId(id)
  const angle = ((hash % 3600) / 3600) * 2 * Math.PI
  const radius = 72 + ((hash >>> 12) % 7) * 34
  return { x: Math.cos(angle) * radius, y: Math.sin(angle) * radius }
}

/** Copies, because the engine writes into what it is given. */
export function toForceGraphData(
  graph: VaultGraphModel,
  remembered: ReadonlyMap<string, Point>,
  reducedMotion: boolean,
  localRootId?: string,
): { nodes: EngineNode[]; links: EngineLink[] } {
  const root = localRootId && findGraphNode(graph, localRootId)
  return {
    nodes: graph.nodes.map(node => {
      const { x, y } =
        node === root ? { x: 0, y: 0 } : (remembered.get(node.id) ?? graphSeedPosition(node.id))
      return { ...node, x, y, ...(reducedMotion && { fx: x, fy: y }) }
    }),
    links: graph.edges.map(edge => ({ ...edge })),
  }
}
