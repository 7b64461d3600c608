/**
 * The fixed texts of the encryption: every client of an account, and the web service that hands keys over, must
 * use the same ones. They name what a sealed value is for and which record it belongs to, so that a value moved
 * elsewhere doesn't open. Changing one makes everything that was sealed with it unreadable.
 */

/** How the password key is made; stored beside the wrapped keys. */
export const KDF_RECORD = { alg: 'PBKDF2-SHA256', iter: 600_000, saltScheme: 'email-v1' } as const
export const PBKDF2_ITERATIONS = KDF_RECORD.iter
/** Stands before the e-mail address when both are hashed into the password's salt. */
export const KDF_SALT_PREFIX = 'tavrine/password-salt/v1|'

export const HKDF_INFO_AUTH = 'tavrine/derive/sign-in-password/v1'
export const HKDF_INFO_ENC = 'tavrine/derive/password-key/v1'
export const HKDF_INFO_RECOVERY = 'tavrine/derive/recovery-key/v1'
export const HKDF_INFO_SHARE_MEDIA = 'tavrine/derive/share-media-key/v1'
export const HKDF_INFO_MK_FINGERPRINT = 'tavrine/derive/master-key-fingerprint/v1'
export const HKDF_INFO_MEMORY = 'tavrine/derive/memory-key/v1'
export const HKDF_INFO_MEMORY_ID = 'tavrine/derive/memory-id-key/v1'

export const AAD_MK_PASSWORD = 'tavrine/seal/master-key-password/v1'
export const AAD_MK_RECOVERY = 'tavrine/seal/master-key-recovery/v1'
/** The state of the browser hand-off follows directly. */
export const AAD_HANDOFF_PREFIX = 'tavrine/seal/handoff/v1|'
/** The user id follows directly; the text proves that a handed-over master key belongs to that user. */
export const MK_CHECK_MESSAGE = 'tavrine/check/master-key/v1|'

export type MediaKind = 'audio' | 'video'

export const aadContentKey = (meetingId: string) => `tavrine/seal/content-key/v1|${meetingId}`
export const aadMeetingMeta = (meetingId: string) => `tavrine/seal/meeting-meta/v1|${meetingId}`
export const aadMeetingBlob = (meetingId: string) => `tavrine/seal/meeting-blob/v1|${meetingId}`
export const aadShare = (shareId: string) => `tavrine/seal/share/v1|${shareId}`
export const aadSharePassword = (shareId: string) => `tavrine/seal/share-password/v1|${shareId}`
export const aadMedia = (objectId: string, kind: MediaKind, seq: number) =>
  `tavrine/seal/media/v1|${objectId}|${kind}|${seq}`

export function aadMemoryRecord(kind: string, wireId: string): string {
  if (!/^[a-z][a-z_]*$/.test(kind)) throw new Error('e2ee: AAD_MEM needs a lowercase kind without "|"')
  if (!wireId) throw new Error('e2ee: AAD_MEM needs a record id')
  return `tavrine/seal/memory-record/v1|${kind}|${wireId}`
}
