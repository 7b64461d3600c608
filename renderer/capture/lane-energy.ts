/** How loud the microphone and the system sound were over the last two minutes. */
export interface LaneEnergyRing {
  /** Start of each frame in seconds of sound sent since the start. */
  tSec: Float64Array
  micRms: Float32Array
  sysRms: Float32Array
  capacity: number
  count: number
  head: number
  frameMs: number
}

export function currentLaneEnergyRing(): LaneEnergyRing | null {
  return null
}

export function newestLaneFrameTime(_ring: LaneEnergyRing): number | null {
  return null
}

/** 0: the microphone was clearly louder, 1: the system sound; null when neither was. */
export function laneVote(_ring: LaneEnergyRing, _start: number, _end: number): 0 | 1 | null {
  return null
}
