/*
 * Answers the page's voiceprint requests by joining three parts: the models turn sound into
 * vectors, the vault says which person a voice belongs to, and the store keeps the result per
 * account. Listing, identifying and removing first bind the voices to their persons, so that
 * current names are used. Enrolling and correcting take the account's scope before the slow
 * embedding, and the store checks that scope before it writes.
 */
import type { StoredLine } from '../../../common/meeting.ts'
import { messageOf } from '../../../common/values.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import { type Handle, textOf } from '../../basics/requests.ts'
import type { VaultManager } from '../../identity/vault-manager.ts'
import {
  embedSpeaker,
  longestLinesOf,
  type SpeakerModels,
  samplesOf,
  type VoiceModels,
  withEmbeddings,
} from '../models/speaker-models.ts'
import { duration } from '../segments/segment.ts'
import { summaryOf, voiceEntityBinding } from './gallery.ts'
import { identifyVoiceprints } from './identify.ts'
import type { VoiceprintStore } from './voiceprint-store.ts'

const ENROLLED_LINES = 3
const SHORTEST_ENROLLED_SEC = 1

interface VoiceprintDeps {
  voiceprints: VoiceprintStore
  models: VoiceModels & Pick<SpeakerModels, 'canEmbed'>
  vault: Pick<VaultManager, 'getStore'>
  account: () => AccountScope
}

export function registerVoiceprintHandlers(
  handle: Handle,
  { voiceprints, models, vault, account }: VoiceprintDeps,
): void {
  // An unreadable vault is no reason to fail: with null for every voice, the bindings and names
  // already stored remain in use.
  async function boundVoices(scope: AccountScope) {
    const store = await vault.getStore(scope).catch(error => {
      console.warn('[Voiceprint] Vault identity binding skipped:', messageOf(error))
    })
    return voiceprints.bindEntities(scope, voice => (store ? voiceEntityBinding(voice, store) : null))
  }

  async function enroll(name: string, embed: () => Promise<number[][]>, entityId?: string | null) {
    // Taken before the embedding starts. If the account changes meanwhile, the store rejects this
    // scope instead of enrolling the voice for the next account.
    const scope = account()
    const vectors = await embed()
    await voiceprints.enroll(scope, textOf(name), vectors, entityId)
    console.log(`[Voiceprint] enrolled ${vectors.length} samples`)
    return { enrolled: vectors.length }
  }

  handle('voiceprint', {
    isAvailable: () => models.canEmbed(),
    list: async () => (await boundVoices(account())).map(summaryOf),
    enroll: (name, samples, lines, speakerId, entityId) =>
      enroll(name, () => embedSpeakerSamples(models, samples, lines, speakerId), entityId),
    enrollSample: (name, samples, entityId) =>
      enroll(name, () => models.embedSamples(samples).then(vector => (vector ? [vector] : [])), entityId),
    identify: async (samples, utterances, speakers) => {
      const voices = await boundVoices(account())
      // With no voices to compare, the costly embedding is skipped and the speakers go through as
      // they came.
      const heard = voices.length ? await withEmbeddings(models, samples, { utterances, speakers }) : speakers
      const identified = identifyVoiceprints(heard, voices)
      console.log(`[Voiceprint] identified ${identified.matches.length} of ${speakers.length} speakers`)
      return identified
    },
    remove: async key => {
      const scope = account()
      // Binding comes first because the key may be a name the person has only now received in the
      // vault.
      await boundVoices(scope)
      return (await voiceprints.remove(scope, textOf(key))).map(summaryOf)
    },
    recordCorrection: async (name, samples, lines, speakerId) => {
      const scope = account()
      const vectors = await embedSpeakerSamples(models, samples, lines, speakerId)
      return voiceprints.recordCorrection(scope, textOf(name), vectors)
    },
  })
}

/** Of the speaker's longest lines; of the longest alone when all are short. */
async function embedSpeakerSamples(
  models: VoiceModels,
  samples: Float32Array,
  lines: StoredLine[],
  speakerId: number,
): Promise<number[][]> {
  // Of lines lasting 4, 2, 1.5, 1.2 and 0.5 seconds, the last is dropped here and the first three
  // are embedded, each into a vector of its own.
  const long = longestLinesOf(lines, speakerId).filter(line => duration(line) >= SHORTEST_ENROLLED_SEC)
  const vectors = await Promise.all(
    long.length
      ? long.slice(0, ENROLLED_LINES).map(line => models.embedSamples(samplesOf(samples, line)))
      : [embedSpeaker(models, samples, lines, speakerId)],
  )
  // Null means that no vector came of a line. Should none be left, the store leaves the gallery as
  // it is and the count is 0.
  return vectors.filter(vector => vector !== null)
}
