interface LevelBarsProps {
  mic: number
  system: number
  micMuted?: boolean
  /** How far a bar travels, in pixels. */
  range?: number
  paused?: boolean
  className?: string
}

export function LevelBars(_props: LevelBarsProps) {
  return null
}
