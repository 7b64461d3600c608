import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import type { SharePayload } from '../../../common/share.ts'
import {
  applySpeakerPlan,
  planSpeakerResolution,
  type SpeakerResolution,
} from '../../../common/speakers/speaker-plan.ts'
import {
  disambiguationPrompt,
  parseDisambiguationReply,
  speakerSampleLines,
} from '../../identity/people/disambiguation.ts'

type Ambiguous = Extract<SpeakerResolution, { action: 'ambiguous' }>
/** Sends the prompt to a language model and returns its reply. */
export type AskModel = (system: string) => Promise<string>

/**
 * Matches the shared speakers to the user's contacts; the model settles names that several people have, and is told
 * what `known` holds of them.
 */
export async function attributeSpeakers(
  payload: SharePayload,
  store: VaultStore,
  askModel: AskModel,
  known = store,
) {
  const foreignShare = { ownerName: payload.owner_name ?? null }
  const first = planSpeakerResolution({
    speakers: payload.speakers,
    store,
    profileName: store.profile?.name,
    foreignShare,
  })
  const plan: SpeakerResolution[] = []
  for (const entry of first)
    plan.push(entry.action === 'ambiguous' ? await disambiguate(entry, payload, known, askModel) : entry)

  const names = new Map<number, string>()
  for (const entry of plan) {
    const name =
      entry.action === 'link'
        ? store.entities[entry.entityId]?.name
        : entry.action === 'create' && entry.createName
    if (name) names.set(entry.speakerId, name)
  }
  const count = (entries: SpeakerResolution[], action: string) =>
    entries.filter(entry => entry.action === action).length
  const attribution = {
    self: count(plan, 'self'),
    linked: count(plan, 'link'),
    created: count(plan, 'create'),
    ambiguousResolved: count(first, 'ambiguous'),
  }
  return {
    attribution,
    speakers: applySpeakerPlan(payload.speakers, plan, names),
    selfSpeakerId: plan.find(({ action }) => action === 'self')?.speakerId,
    identityOps: (meetingId: string): VaultOp[] => [
      ...plan.flatMap((entry): VaultOp[] => {
        // by id, because a name would find the first of its bearers and not the chosen one
        const isLinked = entry.action === 'link' && entry.entityId !== SELF_ID
        const name = isLinked ? entry.entityId : names.get(entry.speakerId)
        return name ? [{ op: 'upsertEntity', kind: 'person', name, meetingId }] : []
      }),
      // has the store apply its handling of the user's own name again
      ...(attribution.self && store.profile?.name
        ? [{ op: 'setProfile', profile: store.profile } as const]
        : []),
    ],
  }
}

async function disambiguate(
  { speakerId, label, candidateIds }: Ambiguous,
  payload: SharePayload,
  known: VaultStore,
  askModel: AskModel,
): Promise<SpeakerResolution> {
  const lines = payload.utterances.map(line => ({ ...line, end: line.start }))
  const prompt = disambiguationPrompt({
    label,
    meetingTitle: payload.title,
    speakerLines: speakerSampleLines(lines, speakerId),
    candidates: candidateIds.flatMap(id => known.entities[id] ?? []),
  })
  const entityId = parseDisambiguationReply(await askModel(prompt).catch(() => ''), candidateIds)
  return entityId && candidateIds.includes(entityId)
    ? { speakerId, label, action: 'link', entityId }
    : { speakerId, label, action: 'create', createName: label }
}
