import type { MeetingSpeaker } from './meeting.ts'

/** From this similarity on, two voices are one person's. */
const SAME_VOICE = 0.75

export interface ContinuityResult {
  /** The new speakers, with the old names where the voices match. */
  speakers: MeetingSpeaker[]
  /** Somebody whom the user had named wasn't found again. */
  uncertain: boolean
  belowThreshold: Array<{ label: string; bestSimilarity: number }>
}

/**
 * Carries the user's names over when a meeting's speakers are separated anew. Each new speaker gets one name at
 * most, the closest voices first; a name without a match is reported rather than guessed.
 */
export function mapSpeakerContinuity(
  oldSpeakers: readonly MeetingSpeaker[] | null | undefined,
  newSpeakers: readonly MeetingSpeaker[] | null | undefined,
): ContinuityResult {
  const found = [...(newSpeakers ?? [])]
  const named = (oldSpeakers ?? []).filter(({ id, label }) => !isDefaultLabelOf(label, id))
  const certain = (speakers: MeetingSpeaker[]) => ({ speakers, uncertain: false, belowThreshold: [] })
  if (named.length === 0) return certain(found)
  if (!named.some(hasVoice) || !found.some(hasVoice)) return certain(carryLabelsById(named, found))

  const pairs = named
    .filter(hasVoice)
    .flatMap(old =>
      found.filter(hasVoice).map(speaker => ({
        old,
        speaker,
        similarity: cosineSimilarity(old.embedding, speaker.embedding),
      })),
    )
    .sort((a, b) => b.similarity - a.similarity)
  const placed = new Set<MeetingSpeaker>()
  const carried = new Map<MeetingSpeaker, string>()
  const best = new Map<MeetingSpeaker, number>()
  for (const { old, speaker, similarity } of pairs) {
    if (placed.has(old) || carried.has(speaker)) continue
    best.set(old, Math.max(similarity, best.get(old) ?? similarity))
    if (similarity < SAME_VOICE) continue
    placed.add(old)
    carried.set(speaker, old.label)
  }
  const belowThreshold = named
    .filter(old => !placed.has(old))
    .map(old => ({ label: old.label, bestSimilarity: best.get(old) ?? 0 }))
  return {
    speakers: found.map(speaker => ({ ...speaker, label: carried.get(speaker) ?? speaker.label })),
    uncertain: belowThreshold.length > 0,
    belowThreshold,
  }
}

/** Recognisers have numbered their speakers from 0 and from 1. "Me" is nobody's name here either. */
export function isDefaultLabelOf(label: string, id: number): boolean {
  return ['', 'Me', `Speaker ${id}`, `Speaker ${id + 1}`].includes(label.trim())
}

/** From -1 to 1; 0 where there is nothing to compare. */
export function cosineSimilarity(a: readonly number[] | undefined, b: readonly number[] | undefined): number {
  if (!a?.length || a.length !== b?.length) return 0
  const dot = (x: readonly number[], y: readonly number[]) =>
    x.reduce((sum, v, i) => sum + v * (y[i] ?? 0), 0)
  const norms = Math.sqrt(dot(a, a)) * Math.sqrt(dot(b, b))
  return norms === 0 ? 0 : dot(a, b) / norms
}

function carryLabelsById(named: MeetingSpeaker[], found: MeetingSpeaker[]): MeetingSpeaker[] {
  const labels = new Map(named.map(({ id, label }) => [id, label]))
  return found.map(speaker => ({ ...speaker, label: labels.get(speaker.id) ?? speaker.label }))
}

function hasVoice({ embedding }: MeetingSpeaker): boolean {
  return Boolean(embedding?.length)
}
