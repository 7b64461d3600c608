/** How loud the microphone and the system sound were over the last two minutes. */
interface LaneEnergyRing {
  /** Start of each frame in seconds of sound sent since the start. */
  tSec: Float64Array
  micRms: Float32Array
  sysRms: Float32Array
  capacity: number
  count: number
  head: number
  frameMs: number
}

const FRAME_SAMPLES = 128
const HISTORY_SECONDS = 120
/** Sums at or below this are silence. */
const SILENCE = 0.0001
/** The microphone also hears the loudspeakers, so it must be louder by this much. */
const MIC_MARGIN = 1.6

let current: { ring: LaneEnergyRing; sampleRate: number; clock: number } | null = null

/** The running recording's; null between recordings. */
export function currentLaneEnergyRing(): LaneEnergyRing | null {
  return current?.ring ?? null
}

export function startLaneEnergyRing(sampleRate: number): void {
  current = { ring: createLaneEnergyRing(sampleRate), sampleRate, clock: 0 }
}

export function dropLaneEnergyRing(): void {
  current = null
}

/** Every batch that is sent, in order: their samples are the clock of the transcript. */
export function recordLaneEnergy(batch: Int16Array): void {
  if (current) current.clock += feedLaneEnergyRing(current.ring, batch, current.clock, current.sampleRate)
}

export function createLaneEnergyRing(sampleRate: number): LaneEnergyRing {
  const capacity = Math.ceil((HISTORY_SECONDS * sampleRate) / FRAME_SAMPLES)
  return {
    tSec: new Float64Array(capacity),
    micRms: new Float32Array(capacity),
    sysRms: new Float32Array(capacity),
    capacity,
    count: 0,
    head: 0,
    frameMs: (FRAME_SAMPLES / sampleRate) * 1000,
  }
}

/** Returns how many seconds the batch holds. */
export function feedLaneEnergyRing(
  ring: LaneEnergyRing,
  batch: Int16Array,
  clock: number,
  sampleRate: number,
): number {
  const frames = batch.length >> 1
  const step = Math.max(1, Math.round((ring.frameMs / 1000) * sampleRate))
  for (let from = 0; from < frames; from += step) {
    const to = Math.min(from + step, frames)
    ring.tSec[ring.head] = clock + from / sampleRate
    ring.micRms[ring.head] = laneRms(batch, 0, from, to)
    ring.sysRms[ring.head] = laneRms(batch, 1, from, to)
    ring.head = (ring.head + 1) % ring.capacity
    ring.count = Math.min(ring.count + 1, ring.capacity)
  }
  return frames / sampleRate
}

/** The loudness of one lane of a batch from one frame up to another, from 0 to 1. */
export function laneRms(batch: Int16Array, lane: 0 | 1, from: number, to: number): number {
  let sum = 0
  for (let at = 2 * from + lane; at < 2 * to; at += 2) sum += (batch[at] as number) ** 2
  return Math.sqrt(sum / (to - from)) / 32_768
}

export function newestLaneFrameTime(ring: LaneEnergyRing): number | null {
  if (ring.count === 0) return null
  return ring.tSec[(ring.head + ring.capacity - 1) % ring.capacity] as number
}

/** 0: the microphone was clearly louder, 1: the system sound; null when neither was. */
export function laneVote(ring: LaneEnergyRing, start: number, end: number): 0 | 1 | null {
  const until = Math.max(start, end)
  const frameSeconds = ring.frameMs / 1000
  let mic = 0
  let sys = 0
  // newest first: what is asked about has just been said
  for (let back = 1; back <= ring.count; back++) {
    const at = (ring.head + ring.capacity - back) % ring.capacity
    const time = ring.tSec[at] as number
    if (time + frameSeconds <= start) break
    if (time > until) continue
    mic += ring.micRms[at] as number
    sys += ring.sysRms[at] as number
  }
  if (mic <= SILENCE && sys <= SILENCE) return null
  if (mic > MIC_MARGIN * sys) return 0
  return sys > mic ? 1 : null
}
