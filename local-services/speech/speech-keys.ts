import { DAY_MS } from '../../common/clock.ts'
import type { Account, Accounts } from '../accounts/accounts.ts'
import type { Relay } from '../relay/relay.ts'
import { grantBackupSpeech } from '../relay/speech-relay.ts'
import { HttpError, json, type Route, type SocketRoute, signedInRoutes } from '../router.ts'

/** Longer than a meeting, since a client that can't get a new key reconnects with the last one. */
const KEY_LIFETIME_MS = DAY_MS
const PURPOSE = 'speech'

/** A key for a speech socket: the real provider's with a relay, else one that opens the local sockets. */
export async function issueSpeechKey(accounts: Accounts, relay: Relay, account: Account): Promise<string> {
  return relay.speech?.temporaryKey() ?? accounts.issueToken(account, PURPOSE, KEY_LIFETIME_MS)
}

export function speechKeyRoutes(accounts: Accounts, relay: Relay): Route[] {
  return signedInRoutes(accounts, {
    'POST /api/token/soniox': async (_, { account }) =>
      json({ token: await issueSpeechKey(accounts, relay, account) }),
    'POST /api/token/stt-backup': async (_, { account }) => {
      // the recogniser here must not go on with what the real service has begun
      if (relay.speech && !relay.backupSpeech) throw new HttpError(404, { error: 'no_backup' })
      return json(
        relay.backupSpeech
          ? await grantBackupSpeech(relay.backupSpeech)
          : { token: accounts.issueToken(account, PURPOSE, KEY_LIFETIME_MS) },
      )
    },
  })
}

/** `anyKey` lets tests play a user's own key. */
export function isSpeechKey(accounts: Accounts, key: string, anyKey: boolean): boolean {
  return anyKey || accounts.hasToken(key, PURPOSE)
}

/** Closes sockets to whoever has no key from an account. */
export function requireSpeechKey(accounts: Accounts, sockets: SocketRoute[], anyKey: boolean): SocketRoute[] {
  const admits: SocketRoute['admits'] = ({ headers }) => {
    const key = /^(?:Bearer|Token) (\S+)$/.exec(headers.authorization ?? '')?.[1]
    return key !== undefined && isSpeechKey(accounts, key, anyKey)
  }
  return sockets.map(socket => ({ ...socket, admits }))
}
