import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { aadSharePassword, PBKDF2_ITERATIONS } from '../../../common/key-labels.ts'
import type { MeetingData, MeetingSpeaker } from '../../../common/meeting.ts'
import type { ShareInfo, SharePasswordWrap, SharePayload } from '../../../common/share.ts'
import { base64UrlEncode } from '../../accounts/sealing/encodings.ts'
import { deriveSharePasswordKey, newShareSalt } from '../../accounts/sealing/key-derivation.ts'
import { wrapKey } from '../../accounts/sealing/sealed.ts'
import { UNTITLED } from '../../library/cloud-copies.ts'
import { writtenSummary } from '../../library/meeting-folder.ts'

export function buildSharePayload(
  meeting: MeetingData,
  info: ShareInfo,
  ownerName: string | null,
): SharePayload {
  const { title, date, duration_seconds, languages_detected, speakers } = meeting.metadata
  return {
    version: 1,
    id: info.share_id,
    title: title || UNTITLED,
    date,
    duration_seconds,
    languages_detected,
    speakers: relabelSelfSpeakers(speakers, ownerName),
    owner_name: ownerName ?? undefined,
    summary: replaceMeInSummary(writtenSummary(meeting.summary), ownerName),
    utterances: meeting.utterances
      .filter(({ text }) => text?.trim())
      .map(({ speaker_id, text, start }) => ({ speaker_id, text, start })),
    audio_url: info.audio_url ?? null,
    video_url: info.video_url ?? null,
    shared_at: new Date().toISOString(),
  }
}

function isSelfSpeaker({ entityId, label }: MeetingSpeaker): boolean {
  return entityId === SELF_ID || ['me', 'myself'].includes(label.trim().toLowerCase())
}

/** "Me" means somebody else to whoever opens the link. */
export function relabelSelfSpeakers(
  speakers: MeetingSpeaker[] | undefined,
  ownerName: string | null,
): SharePayload['speakers'] {
  return (speakers ?? []).map(speaker => ({
    id: speaker.id,
    label: ownerName && isSelfSpeaker(speaker) ? ownerName : speaker.label,
  }))
}

export function replaceMeInSummary(summary: string | null, ownerName: string | null): string | null {
  return summary && ownerName ? summary.replace(/\bMe\b/g, () => ownerName) : summary
}

export async function wrapShareKeyWithPassword(
  shareId: string,
  shareKey: Uint8Array,
  password: string,
): Promise<SharePasswordWrap> {
  const salt = newShareSalt()
  const wrapped_sk = await wrapKey(
    await deriveSharePasswordKey(password, salt),
    shareKey,
    aadSharePassword(shareId),
  )
  return { salt: base64UrlEncode(salt), iter: PBKDF2_ITERATIONS, wrapped_sk }
}
