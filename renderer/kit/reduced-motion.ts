/*
 * Tells components whether the system asks for less motion, and redraws them when that setting
 * changes.
 */
import { useSyncExternalStore } from 'react'

/**
 * Where there is no matchMedia, the answer stays false.
 */
const query = typeof matchMedia === 'function' ? matchMedia('(prefers-reduced-motion: reduce)') : null

/** True while the system asks for less motion. */
export function usePrefersReducedMotion(): boolean {
  return useSyncExternalStore(
    changed => {
      query?.addEventListener('change', changed)
      return () => query?.removeEventListener('change', changed)
    },
    () => query?.matches ?? false,
  )
}
