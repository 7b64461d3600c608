/*
 * Downloads the envelope behind a share id, opens it if it is sealed, and returns the payload once
 * its form and its number of speakers are accepted. What the user can be told about a link leaves
 * through badLink with a reason, any other HTTP failure as a plain Error with its status. A body
 * that isn't sealed goes to the same payload check as an opened one.
 */
import { aadShare } from '../../../common/key-labels.ts'
import { isSealedEnvelope, readSharePayload, type SharePayload } from '../../../common/share.ts'
import { openSealedJson } from '../../accounts/sealing/sealed.ts'
import { CodedError } from '../../basics/requests.ts'
import { mainText } from '../../texts/main-text.ts'
import type { ShareApi } from '../links/share-api.ts'

/** Each of them becomes a contact, so a hostile share must not bring thousands. */
const MAX_SPEAKERS = 500

type Reason =
  'notAShareLink' | 'notFound' | 'expired' | 'passwordProtected' | 'missingKey' | 'keyMismatch' | 'malformed'

/** A bad link is the user's news, not the error log's. */
export function badLink(reason: Reason): Error {
  return new CodedError('bad_share_link', mainText(`shareImport.${reason}`))
}

export async function fetchShare(
  api: ShareApi,
  shareId: string,
  key: Uint8Array | null,
): Promise<SharePayload> {
  const { ok, status, body } = await api.fetchEnvelope(shareId)
  // 404 and 410 aren't ok either, so they have to be told apart before the general test below.
  if (status === 404) throw badLink('notFound')
  if (status === 410) throw badLink('expired')
  if (!ok) throw new Error(mainText('shareImport.loadFailed', { status }))
  let opened = body
  if (isSealedEnvelope(body)) {
    // Tested before the key, so that a share with a password is reported as such even when the
    // link brings no key.
    if (body.pw) throw badLink('passwordProtected')
    if (!key) throw badLink('missingKey')
    opened = await openSealedJson(key, body.enc_payload, aadShare(shareId)).catch(() => {
      throw badLink('keyMismatch')
    })
  }
  const payload = readSharePayload(opened)
  if (!payload || payload.speakers.length > MAX_SPEAKERS) throw badLink('malformed')
  return payload
}
