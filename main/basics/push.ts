import type { PushChannels } from '../../bridge/contract.ts'
import type { namespaces } from '../../bridge/namespaces.ts'

/** The payload of each channel that pages listen on, as the bridge's tables declare it. */
type Pushes = PushChannels<typeof namespaces>

/** Sends an event to a page; dropped while there is none. */
export type Push = <Channel extends keyof Pushes>(channel: Channel, ...payload: Pushes[Channel]) => void
