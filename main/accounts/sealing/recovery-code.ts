import { HKDF_INFO_RECOVERY } from '../../../common/key-labels.ts'
import { CROCKFORD_ALPHABET, crockfordDecode, crockfordEncode } from './encodings.ts'
import { hkdfSha256, secureRandomBytes } from './key-derivation.ts'

const SECRET_BYTES = 20
const validCode = new RegExp(`^[${CROCKFORD_ALPHABET}]{32}$`)

export interface RecoveryCode {
  /** Eight groups of four characters. Shown to the user once and stored nowhere. */
  code: string
  rcKey: Uint8Array
}

export function newRecoveryCode(): RecoveryCode {
  const secret = secureRandomBytes(SECRET_BYTES)
  const groups = crockfordEncode(secret).match(/.{4}/g) ?? []
  return { code: groups.join('-'), rcKey: hkdfSha256(secret, HKDF_INFO_RECOVERY) }
}

/** Forgives what people and programs do to a code on its way: small letters, other dashes and blanks, I and L for 1. */
function normalizeRecoveryCode(text: string): string {
  // Japanese input methods give full-width characters
  return text
    .normalize('NFKC')
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '')
    .replace(/[IL]/g, '1')
    .replace(/O/g, '0')
}

export function recoveryCodeKey(text: string): Uint8Array {
  const code = normalizeRecoveryCode(text)
  if (!validCode.test(code)) throw new Error('e2ee: invalid recovery code')
  return hkdfSha256(crockfordDecode(code), HKDF_INFO_RECOVERY)
}
