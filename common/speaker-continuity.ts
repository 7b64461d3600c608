import type { MeetingSpeaker, StoredLine } from './meeting.ts'

/** From this similarity on, two voices are one person's. */
const SAME_VOICE = 0.75

export interface ContinuityResult {
  /** The new speakers, with the old names where the voices match. */
  speakers: MeetingSpeaker[]
  /** Somebody whom the user had named wasn't found again. */
  uncertain: boolean
  belowThreshold: Array<{ label: string; bestSimilarity: number }>
}

type Lines = readonly Pick<StoredLine, 'speaker_id' | 'start' | 'end'>[]

/**
 * Carries the user's names over when a meeting's speakers are separated anew. Each new speaker gets one name at
 * most, the closest voices first; a name without a match is reported rather than guessed. Where there are no
 * voices to compare, the times of the lines decide, and the ids only when those tell nothing.
 */
export function mapSpeakerContinuity(
  oldSpeakers: readonly MeetingSpeaker[] | null | undefined,
  newSpeakers: readonly MeetingSpeaker[] | null | undefined,
  lines?: { before: Lines; after: Lines },
): ContinuityResult {
  const found = [...(newSpeakers ?? [])]
  const named = (oldSpeakers ?? []).filter(({ id, label }) => !isDefaultLabelOf(label, id))
  const certain = (speakers: MeetingSpeaker[]) => ({ speakers, uncertain: false, belowThreshold: [] })
  if (named.length === 0) return certain(found)
  if (!named.some(hasVoice) || !found.some(hasVoice)) {
    return (
      (lines && carryLabelsByTime(named, found, lines.before, lines.after)) ??
      certain(carryLabelsById(named, found))
    )
  }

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

/**
 * Two separations number their speakers independently. A name goes to the new speaker who shares the most time with
 * its bearer, among those who talk mostly when the bearer did. Null when no lines coincide.
 */
function carryLabelsByTime(
  named: MeetingSpeaker[],
  found: MeetingSpeaker[],
  before: Lines,
  after: Lines,
): ContinuityResult | null {
  const shared = new Map(found.map(({ id }) => [id, new Map<number, number>()]))
  for (const line of after) {
    const withOld = shared.get(line.speaker_id)
    for (const { speaker_id, start, end } of before) {
      const seconds = Math.min(end, line.end) - Math.max(start, line.start)
      if (seconds > 0) withOld?.set(speaker_id, (withOld.get(speaker_id) ?? 0) + seconds)
    }
  }
  if ([...shared.values()].every(withOld => withOld.size === 0)) return null
  const carried = new Map<number, string>()
  const belowThreshold: ContinuityResult['belowThreshold'] = []
  for (const { id, label } of named) {
    const [best] = [...shared]
      .map(([newId, withOld]) => ({
        newId,
        seconds: withOld.get(id) ?? 0,
        all: [...withOld.values()].reduce((a, b) => a + b, 0),
      }))
      .filter(({ seconds, all }) => seconds > all / 2)
      .sort((a, b) => b.seconds - a.seconds)
    if (best) carried.set(best.newId, label)
    else belowThreshold.push({ label, bestSimilarity: 0 })
  }
  const speakers = found.map(speaker => ({ ...speaker, label: carried.get(speaker.id) ?? speaker.label }))
  return { speakers, uncertain: belowThreshold.length > 0, belowThreshold }
}

function carryLabelsById(named: MeetingSpeaker[], found: MeetingSpeaker[]): MeetingSpeaker[] {
  const labels = new Map(named.map(({ id, label }) => [id, label]))
  return found.map(speaker => ({ ...speaker, label: labels.get(speaker.id) ?? speaker.label }))
}

function hasVoice({ embedding }: MeetingSpeaker): boolean {
  return Boolean(embedding?.length)
}
