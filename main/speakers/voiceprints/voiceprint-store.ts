/*
 * Keeps each account's gallery as a JSON file and runs every read and edit through `#change`.
 * There an edit waits for the lock, has its account checked, gets the cached or loaded gallery,
 * and is written only if it changed something. The edits themselves are functions from one gallery
 * to the next, mostly taken from the gallery module. Even binding, which callers use for reading,
 * may therefore write.
 */
import { join } from 'node:path'
import type { RecordedCorrection } from '../../../bridge/voiceprint.ts'
import { isRecord, jsonEqual } from '../../../common/values.ts'
import { type AccountScope, checkedAccountId, throwIfAccountChanged } from '../../basics/account-scope.ts'
import { adoptSharedFile, readJsonFile, replaceJsonFile } from '../../basics/atomic-file.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import { namesOfVoice, type VoiceBinding, type Voiceprint, withBindings, withEnrolled } from './gallery.ts'

const ADJUSTMENT = { decay: 0.7, step: 0.015, limit: 0.08 }

interface ThresholdAdjustment {
  delta: number
  corrections: number
  updatedAt: string
}

interface VoiceprintGallery {
  voices: Voiceprint[]
  adjustment?: ThresholdAdjustment
}

/** Each account's remembered voices, in a file of its own. Every method returns the voices as they are afterwards. */
export class VoiceprintStore {
  readonly #userData: string
  readonly #lock = new KeyedLock()
  /**
   * Valid for one scope's signal only; a scope with another signal loads its file anew.
   */
  #cached: { signal: AbortSignal; gallery: VoiceprintGallery } | null = null

  constructor(userData: string) {
    this.#userData = userData
  }

  bindEntities(scope: AccountScope, bindingOf: (voice: Voiceprint) => VoiceBinding): Promise<Voiceprint[]> {
    return this.#changeVoices(scope, voices => withBindings(voices, bindingOf))
  }

  enroll(
    scope: AccountScope,
    name: string,
    vectors: number[][],
    entityId?: string | null,
  ): Promise<Voiceprint[]> {
    // A blank name or a list of only empty vectors makes the enrolment a no-op, not an error.
    const voice = {
      name: name.trim(),
      vectors: vectors.filter(({ length }) => length),
      entityId: entityId?.trim(),
    }
    return this.#changeVoices(scope, voices =>
      voice.name && voice.vectors.length ? withEnrolled(voices, voice, new Date().toISOString()) : voices,
    )
  }

  remove(scope: AccountScope, key: string): Promise<Voiceprint[]> {
    // The key is compared exactly, with names and entity id alike. A linked voice isn't found by
    // the name it was first enrolled under, only by its current one.
    return this.#changeVoices(scope, voices =>
      voices.filter(voice => ![...namesOfVoice(voice), voice.entityId].includes(key)),
    )
  }

  /** Counts how often a suggestion was wrong. Identification doesn't read the adjustment. */
  async recordCorrection(
    scope: AccountScope,
    name: string,
    vectors: number[][],
  ): Promise<RecordedCorrection> {
    await this.enroll(scope, name, vectors)
    const { adjustment } = await this.#change(scope, ({ voices, adjustment: before }) => {
      const { decay, step, limit } = ADJUSTMENT
      // From nothing the delta goes 0.015, 0.0255, 0.03285 and on towards 0.05, where decay and
      // step balance. The limit therefore matters only for a larger stored value: 1 would give
      // 0.715 and is cut to 0.08.
      const delta = Math.max(-limit, Math.min(limit, (before?.delta ?? 0) * decay + step))
      const corrections = (before?.corrections ?? 0) + 1
      return { voices, adjustment: { delta, corrections, updatedAt: new Date().toISOString() } }
    })
    return {
      enrolled: vectors.length,
      thresholdAdjustment: adjustment!.delta,
      corrections: adjustment!.corrections,
    }
  }

  async #changeVoices(
    scope: AccountScope,
    edit: (voices: Voiceprint[]) => Voiceprint[],
  ): Promise<Voiceprint[]> {
    return (await this.#change(scope, gallery => ({ ...gallery, voices: edit(gallery.voices) }))).voices
  }

  #change(
    scope: AccountScope,
    edit: (gallery: VoiceprintGallery) => VoiceprintGallery,
  ): Promise<VoiceprintGallery> {
    return this.#lock.run('', async () => {
      // Checked inside the lock, since the account may have changed while this edit was waiting
      // for its turn.
      throwIfAccountChanged(scope)
      const path = await this.#storePath(scope)
      const before = this.#cached?.signal === scope.signal ? this.#cached.gallery : await load(path)
      const gallery = edit(before)
      // no backup: a forgotten voice must be gone
      if (!jsonEqual(before, gallery)) await replaceJsonFile(path, gallery, { mode: 0o600 })
      // Set only after the write has succeeded; a failed one leaves the former gallery in the
      // cache, in step with the file.
      this.#cached = { signal: scope.signal, gallery }
      return gallery
    })
  }

  /**
   * Without a signed-in user the shared file itself is used. An account has it adopted as its own
   * before the first read, or the voices in it would be missed.
   */
  async #storePath({ userId }: AccountScope): Promise<string> {
    const shared = join(this.#userData, 'tavrine-voiceprints.json')
    if (!userId) return shared
    const own = join(this.#userData, `tavrine-voiceprints-${checkedAccountId(userId)}.json`)
    await adoptSharedFile(shared, own)
    return own
  }
}

async function load(path: string): Promise<VoiceprintGallery> {
  const { voices, adjustment } = (await readJsonFile(path, isRecord)) ?? {}
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
  return {
    voices: (Array.isArray(voices) ? voices.filter(isRecord) : []).flatMap(voice => {
      // An entry with only a display name gets that as its name. One with no name at all, or
      // without a list of vectors, is dropped, while the rest of the file still loads.
      const name = text(voice.name) || text(voice.displayName)
      return name && Array.isArray(voice.vectors)
        ? [{ ...voice, name, vectors: voice.vectors.filter(Array.isArray) }]
        : []
    }),
    ...(isRecord(adjustment) &&
      typeof adjustment.delta === 'number' && { adjustment: adjustment as unknown as ThresholdAdjustment }),
  }
}
