import type { AuthState } from '../../../common/auth.ts'
import type { BackendApi } from '../backend-api.ts'
import { escrowClientId, KeyEscrowApi } from './escrow-api.ts'
import { KeyEventQueue } from './key-events.ts'
import type { KeyService } from './key-service.ts'

interface KeyEscrowSetup {
  keys: KeyService
  auth: { onChange: (listener: (state: AuthState) => void) => unknown }
  /** The token of the stored sign-in, without asking the server about it. */
  token: () => Promise<string | null>
  backend: Pick<BackendApi, 'request'>
  version: string
  folder: string
}

/** Connects the keys with the backend's key service. Call it once, before anybody signs in. */
export function configureKeyEscrow(setup: KeyEscrowSetup): void {
  const { keys, auth, version, folder } = setup
  const clientId = escrowClientId(version)
  const escrow = new KeyEscrowApi({ ...setup, clientId })
  const events = new KeyEventQueue({ folder, api: escrow })
  keys.configure({ escrow, events, clientId })
  auth.onChange(state => {
    if (state.signedIn) void events.flush()
  })
}
