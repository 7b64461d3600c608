/*
 * Builds what a shared link reveals of a meeting and wraps the share's key with a password. The
 * owner's name is settled first, because the speaker labels, owner_name and the summary must all
 * agree on it. Fields are picked one by one, so whatever is added to a meeting later stays private
 * until it is named here.
 */
import { aadSharePassword, PBKDF2_ITERATIONS } from '../../../common/key-labels.ts'
import type { MeetingData, MeetingSpeaker } from '../../../common/meeting.ts'
import { UNTITLED } from '../../../common/meeting-title.ts'
import type { ShareInfo, SharePasswordWrap, SharePayload } from '../../../common/share.ts'
import { isUserSpeaker, ownNameIn, type SoundSource } from '../../../common/speakers/speaker-labels.ts'
import { withoutStandInNotice } from '../../../common/summary/summary-text.ts'
import { base64UrlEncode } from '../../accounts/sealing/encodings.ts'
import { deriveSharePasswordKey, newShareSalt } from '../../accounts/sealing/key-derivation.ts'
import { wrapKey } from '../../accounts/sealing/sealed.ts'
import { writtenSummary } from '../../library/meeting-folder.ts'

export function buildSharePayload(
  meeting: MeetingData,
  info: ShareInfo,
  profileName: string | null,
): SharePayload {
  // When this is null, labels and summary keep their "Me", and owner_name drops out of the JSON.
  const ownerName = ownNameIn(meeting.metadata, profileName)
  const { title, date, duration_seconds, languages_detected } = meeting.metadata
  return {
    version: 1,
    id: info.share_id,
    title: title || UNTITLED,
    date,
    duration_seconds,
    languages_detected,
    speakers: relabelSelfSpeakers(meeting.metadata, ownerName),
    owner_name: ownerName ?? undefined,
    summary: replaceMeInSummary(withoutStandInNotice(writtenSummary(meeting.summary)), ownerName),
    utterances: meeting.utterances
      .filter(({ text }) => text?.trim())
      .map(({ speaker_id, text, start }) => ({ speaker_id, text, start })),
    audio_url: info.audio_url ?? null,
    video_url: info.video_url ?? null,
    shared_at: new Date().toISOString(),
  }
}

/** "Me", or the first voice at one's own microphone, is somebody else to whoever reads it elsewhere. */
export function relabelSelfSpeakers(
  meeting: SoundSource & { speakers?: MeetingSpeaker[] },
  ownerName: string | null,
): SharePayload['speakers'] {
  const speakers = meeting.speakers ?? []
  // Builds new objects instead of spreading the speaker, which would carry the contact id and the
  // voiceprint along.
  return speakers.map(speaker => ({
    id: speaker.id,
    label: ownerName && isUserSpeaker(speaker, meeting, { name: ownerName }) ? ownerName : speaker.label,
  }))
}

export function replaceMeInSummary(summary: string | null, ownerName: string | null): string | null {
  // Matches the whole word in this case only: "Me: sends it" changes, "me" and "Meeting" don't.
  // The replacement is a function because a "$&" within a name would otherwise be read as a
  // pattern.
  return summary && ownerName ? summary.replace(/\bMe\b/g, () => ownerName) : summary
}

/**
 * The password doesn't seal the share itself, only the share's key. Salt and iteration count go
 * with the result, since the same password key can't be derived again without them.
 */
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
