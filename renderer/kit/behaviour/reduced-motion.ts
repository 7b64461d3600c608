import { useMediaQuery } from './media-query.ts'

/** True while the system asks for less motion. */
export function usePrefersReducedMotion(): boolean {
  return useMediaQuery('(prefers-reduced-motion: reduce)')
}
