/*
 * Connects React to GraphCanvas, which draws the graph into a plain div. One effect creates and
 * destroys the canvas; the others pass on display, forces, graph and highlight whenever one of
 * them or the canvas changes. The zoom buttons call the canvas directly.
 */
import { Maximize, ZoomIn, ZoomOut } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { usePrefersReducedMotion } from '../../kit/behaviour/reduced-motion.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import { useTranslate } from '../../texts/language.tsx'
import type { VaultGraphModel } from '../model/graph.ts'
import type { Point } from './engine-data.ts'
import { GraphCanvas, type GraphCanvasOptions } from './graph-canvas.ts'
import type { DisplaySettings, ForceSettings } from './settings.ts'
import styles from './VaultGraph.module.css'

interface GraphPictureProps extends Omit<GraphCanvasOptions, 'positions' | 'reducedMotion'> {
  graph: VaultGraphModel
  display: DisplaySettings
  forces: ForceSettings
  highlightedId: string | null
}

/**
 * Zooming out uses the inverse, so one step in and one step out cancel: 1.4 × 1/1.4 = 1.
 */
const ZOOM_STEP = 1.4

export function GraphPicture(props: GraphPictureProps) {
  const { graph, display, forces, highlightedId, localRootId, ...handlers } = props
  const t = useTranslate()
  const reducedMotion = usePrefersReducedMotion()
  const host = useRef<HTMLDivElement>(null)
  // Outlives the single canvas: a rebuilt one gets the same map.
  const [positions] = useState(() => new Map<string, Point>())
  const [canvas, setCanvas] = useState<GraphCanvas | null>(null)
  // Effect events call the latest handler without being dependencies, so a new callback from the
  // parent doesn't rebuild the canvas.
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
    // State rather than a ref, because the effects below must run again for a new canvas.
    setCanvas(created)
    return () => created.destroy()
  }, [positions, reducedMotion, localRootId])
  useEffect(() => canvas?.setDisplay(display), [canvas, display])
  useEffect(() => canvas?.setForces(forces), [canvas, forces])
  useEffect(() => canvas?.show(graph), [canvas, graph])
  useEffect(() => canvas?.highlight(highlightedId), [canvas, highlightedId])
  return (
    <>
      <div ref={host} className={styles.canvas} />
      <div className={styles.zoom}>
        <IconButton icon={ZoomIn} label={t('graph.zoomIn')} onClick={() => canvas?.zoomBy(ZOOM_STEP)} />
        <IconButton icon={ZoomOut} label={t('graph.zoomOut')} onClick={() => canvas?.zoomBy(1 / ZOOM_STEP)} />
        <IconButton icon={Maximize} label={t('graph.showAll')} onClick={() => canvas?.showAll()} />
      </div>
    </>
  )
}
