/**
 * Holds the settings behind the graph's controls with their defaults, and turns the force settings
 * into the numbers that the layout engine takes.
 */
export interface FilterSettings {
  query: string
  people: boolean
  organizations: boolean
  meetings: boolean
  showOrphans: boolean
  months: number | null
  depth: number
}

export interface DisplaySettings {
  groupMode: 'none' | 'organization' | 'recent'
  nodeSize: number
  linkThickness: number
  labelFade: number
}

export interface ForceSettings {
  centerPull: number
  nodeSpacing: number
  linkPull: number
}

export const DEFAULT_FILTER: FilterSettings = {
  query: '',
  people: true,
  organizations: true,
  meetings: true,
  showOrphans: true,
  months: null,
  depth: 1,
}
export const DEFAULT_DISPLAY: DisplaySettings = {
  groupMode: 'none',
  nodeSize: 1,
  linkThickness: 1,
  labelFade: 0.5,
}
export const DEFAULT_FORCES: ForceSettings = { centerPull: 0.08, nodeSpacing: 220, linkPull: 0.25 }

/** The few nodes around one root stay closer together than the whole graph. */
export function forceStrengths({ centerPull, nodeSpacing, linkPull }: ForceSettings, isLocal: boolean) {
  // With the default spacing of 220, the whole graph gets charge -220 and link distance 106.4. A
  // local one is capped at 100, which gives -100 and 72, and its pull to the centre rises from
  // 0.08 to 0.16.
  const spacing = isLocal ? Math.min(nodeSpacing, 100) : nodeSpacing
  return {
    charge: -spacing,
    linkDistance: isLocal ? 64 + 0.08 * spacing : 80 + 0.12 * spacing,
    link: linkPull,
    center: isLocal ? Math.max(centerPull, 0.16) : centerPull,
  }
}
