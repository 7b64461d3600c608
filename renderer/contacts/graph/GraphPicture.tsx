import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { usePrefersReducedMotion } from '../../kit/behaviour/reduced-motion.ts'
import type { VaultGraphModel } from '../model/graph.ts'
import type { Point } from './engine-data.ts'
import { GraphCanvas, type GraphCanvasOptions } from './graph-canvas.ts'
import type { DisplaySettings, ForceSettings } from './settings.ts'
import styles from './VaultGraph.module.css'

interface GraphPictureProps extends Omit<GraphCanvasOptions, 'positions' | 'reducedMotion'> {
  graph: VaultGraphModel
  display: DisplaySettings
  forces: ForceSettings
}

export function GraphPicture({ graph, display, forces, localRootId, ...handlers }: GraphPictureProps) {
  const reducedMotion = usePrefersReducedMotion()
  const host = useRef<HTMLDivElement>(null)
  const [positions] = useState(() => new Map<string, Point>())
  const [canvas, setCanvas] = useState<GraphCanvas | null>(null)
  const onOpenNode = useEffectEvent(handlers.onOpenNode)
  const onNodeMenu = useEffectEvent(handlers.onNodeMenu)
  const onSharedMeetings = useEffectEvent(handlers.onSharedMeetings)

  useEffect(() => {
    if (!host.current) return
    const created = new GraphCanvas(host.current, {
      positions,
      reducedMotion,
      localRootId,
      onOpenNode,
      onNodeMenu,
      onSharedMeetings,
    })
    setCanvas(created)
    return () => created.destroy()
  }, [positions, reducedMotion, localRootId])
  useEffect(() => canvas?.setDisplay(display), [canvas, display])
  useEffect(() => canvas?.setForces(forces), [canvas, forces])
  useEffect(() => canvas?.show(graph), [canvas, graph])
  return <div ref={host} className={styles.canvas} />
}
