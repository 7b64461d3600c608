/*
 * Connects memory events to writeBackResearch while mounted, and hosts the drawer and the toast.
 * The toast sits outside Suspense, so it stays visible while the drawer's code loads.
 */
import { lazy, Suspense, useEffect } from 'react'
import { wireMemoryEvents } from '../memory/memory-events.ts'
import { useMemoryStore } from '../memory/memory-store.ts'
import { ResearchToast } from './ResearchToast.tsx'
import { writeBackResearch } from './write-back.ts'

/**
 * lazy expects a default export, so the named one is wrapped.
 */
const ResearchDrawer = lazy(async () => ({ default: (await import('./ResearchDrawer.tsx')).ResearchDrawer }))

/** Mounted once per account in the main window. */
export function ResearchLayer() {
  const drawerOpen = useMemoryStore(store => store.drawerOpen)
  useEffect(() => wireMemoryEvents(writeBackResearch), [])
  return (
    <>
      <Suspense>{drawerOpen && <ResearchDrawer />}</Suspense>
      <ResearchToast />
    </>
  )
}
