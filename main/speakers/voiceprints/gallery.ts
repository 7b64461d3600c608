import type { VoiceprintSummary } from '../../../bridge/voiceprint.ts'
import { entityById, resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import { cosineSimilarity } from '../../../common/speakers/speaker-continuity.ts'

const MAX_VECTORS = 6
const DUPLICATE_SIMILARITY = 0.97
/** Of the very same sound. */
const SAME_SOUND = 0.9999

export interface Voiceprint {
  /** What it was first enrolled under. */
  name: string
  /** Follows the bound person's name. */
  displayName?: string
  entityId?: string
  /** Newest first. */
  vectors: number[][]
  createdAt?: string
  updatedAt?: string
  isMe?: boolean
}

export function voiceDisplayName({ displayName, name }: Voiceprint): string {
  return displayName?.trim() || name.trim()
}

/** Whoever is linked to a contact goes by that contact's name only. */
export function namesOfVoice(voice: Voiceprint): string[] {
  return voice.entityId ? [voiceDisplayName(voice)] : [voice.name, voiceDisplayName(voice)]
}

export function isOwnVoice({ entityId, isMe, name, displayName }: Voiceprint): boolean {
  return (
    entityId === SELF_ID ||
    isMe === true ||
    [name, displayName].some(each => each?.trim().toLowerCase() === 'me')
  )
}

export function summaryOf(voice: Voiceprint): VoiceprintSummary {
  const { entityId, vectors, updatedAt } = voice
  return {
    name: voiceDisplayName(voice),
    entityId,
    sampleCount: vectors.length,
    isMe: isOwnVoice(voice),
    updatedAt,
  }
}

function mergeVoiceVectors(existing: number[][], incoming: number[][]): number[][] {
  const kept: number[][] = []
  for (const vector of [...incoming, ...existing]) {
    const isNew = kept.every(other => cosineSimilarity(vector, other) < DUPLICATE_SIMILARITY)
    if (vector.length > 0 && isNew) kept.push(vector)
  }
  return kept.slice(0, MAX_VECTORS)
}

/** The sound leaves the voices of others: whoever was named by mistake is corrected. */
export function withEnrolled(
  voices: Voiceprint[],
  { name, vectors, entityId }: Pick<Voiceprint, 'name' | 'vectors' | 'entityId'>,
  now: string,
): Voiceprint[] {
  // another person may have the same name, or have had it once
  const known =
    voices.find(voice => entityId && voice.entityId === entityId) ??
    voices.find(voice => !(entityId && voice.entityId) && namesOfVoice(voice).includes(name))
  const enrolled = {
    ...(known ?? { name, createdAt: now }),
    ...(entityId && { entityId }),
    displayName: name,
    vectors: mergeVoiceVectors(known?.vectors ?? [], vectors),
    updatedAt: now,
  }
  const isEnrolled = (vector: number[]) => vectors.some(other => cosineSimilarity(vector, other) > SAME_SOUND)
  const others = voices.flatMap(voice => {
    if (voice === known) return enrolled
    if (!voice.vectors.some(isEnrolled)) return voice
    const left = voice.vectors.filter(vector => !isEnrolled(vector))
    return left.length > 0 ? { ...voice, vectors: left } : []
  })
  return known ? others : [...others, enrolled]
}

export type VoiceBinding = { entityId: string; displayName: string } | null

/** The person whose voice this is. Somebody who merely shares the user's name is not the user. */
export function voiceEntityBinding(voice: Voiceprint, store: VaultStore): VoiceBinding {
  const byName = () => {
    const id = resolveEntityId(store, voiceDisplayName(voice), 'person')
    return id === SELF_ID ? null : id
  }
  const entityId = voice.entityId
    ? resolveEntityId(store, voice.entityId, 'person')
    : isOwnVoice(voice)
      ? SELF_ID
      : byName()
  const displayName = entityId && entityById(store, entityId)?.name.trim()
  return entityId && displayName ? { entityId, displayName } : null
}

/** Voices follow their persons through renames, and become one where the persons were merged. */
export function withBindings(
  voices: Voiceprint[],
  bindingOf: (voice: Voiceprint) => VoiceBinding,
): Voiceprint[] {
  const bound: Voiceprint[] = voices.map(voice => ({ ...voice, ...bindingOf(voice) }))
  const byPerson = Map.groupBy(bound, voice =>
    voice.entityId ? `entity:${voice.entityId}` : `name:${voiceDisplayName(voice).toLowerCase()}`,
  )
  return [...byPerson.values()].map(same => same.reduce(mergeVoices))
}

function mergeVoices(first: Voiceprint, later: Voiceprint): Voiceprint {
  return {
    ...first,
    displayName: first.displayName || later.displayName,
    vectors: mergeVoiceVectors(first.vectors, later.vectors),
    createdAt: [first.createdAt, later.createdAt].filter(Boolean).sort()[0],
    updatedAt: [first.updatedAt, later.updatedAt].filter(Boolean).sort().at(-1),
  }
}
