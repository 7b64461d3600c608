import { useEffect } from 'react'
import { wireMemoryEvents } from './memory-events.ts'

/** Mounted once per account in the main window. */
export function ResearchLayer() {
  useEffect(() => wireMemoryEvents(), [])
  return null
}
