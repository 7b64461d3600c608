import { readFileSync } from 'node:fs'
import { WEB_BASE } from '../../common/product.ts'
import { type DEFAULT_MODELS, PROVIDER_HOSTS } from '../../common/providers.ts'
import { isRecord } from '../../common/values.ts'

/** Where the outside services are. Every address of the application is built from this one record. */
export interface ServiceHosts {
  /** The product's own web site and its backend routes under "/api/". */
  webBase: string
  /** The hosted accounts and tables. */
  backendUrl: string
  /** Names the application to the backend; no secret. */
  backendPublicKey: string
  llmGateway: string
  sttApi: string
  sttLive: string
  sttBackup: string
  /** Encrypted recordings; the host that upload addresses must have. */
  blobStore: string
  /** Where uploads to the blob store go. */
  blobApi: string
  /** Where the user's own speech key goes, when that isn't where the backend's keys go. */
  ownKeySpeech?: { sttApi: string; sttLive: string }
  /** In place of the built-in model ids, and of the addresses below `llmGateway`. */
  models?: Partial<typeof DEFAULT_MODELS & { llmChatUrl: string; llmEmbedUrl: string }>
  /** Only the local services have one: where the application leaves its sign-in tickets. */
  ticketFolder?: string
}

const builtIn: ServiceHosts = {
  webBase: WEB_BASE,
  backendUrl: 'https://accounts.tavrine.example',
  backendPublicKey: 'public',
  ...PROVIDER_HOSTS,
  blobStore: 'https://blobs.tavrine.example',
  blobApi: 'https://blobs-api.tavrine.example',
}

const OPTIONAL = ['models', 'ticketFolder']

/** An unpackaged build may name hosts in the JSON file that TAVRINE_HOSTS points to. */
export function configuredHosts(
  packaged: boolean,
  env: NodeJS.ProcessEnv = process.env,
): Partial<ServiceHosts> {
  if (packaged) return builtIn
  if (!env.TAVRINE_HOSTS) return {}
  const given: unknown = JSON.parse(readFileSync(env.TAVRINE_HOSTS, 'utf8'))
  if (!isRecord(given)) throw new Error(`${env.TAVRINE_HOSTS} must hold a JSON object of service hosts.`)
  const unknown = Object.keys(given).filter(key => !Object.hasOwn(builtIn, key) && !OPTIONAL.includes(key))
  if (unknown.length) throw new Error(`${env.TAVRINE_HOSTS} names unknown hosts: ${unknown.join(', ')}.`)
  return given
}

export function namesEveryHost(configured: Partial<ServiceHosts>): configured is ServiceHosts {
  return Object.keys(builtIn).every(key => Object.hasOwn(configured, key))
}

/**
 * What isn't configured stays with the local services, except that real keys go to the real providers: the user's
 * own, and the speech keys of a backend that relays. `offline` keeps tests from ever leaving the computer.
 */
export function withLocalHosts(
  configured: Partial<ServiceHosts>,
  local: ServiceHosts,
  { offline, relaysSpeech }: { offline: boolean; relaysSpeech: boolean },
): ServiceHosts {
  const { llmGateway, sttApi, sttLive } = { ...(offline ? local : PROVIDER_HOSTS), ...configured }
  return {
    ...local,
    ...(relaysSpeech ? { sttLive } : {}),
    ...configured,
    llmGateway,
    ownKeySpeech: { sttApi, sttLive },
  }
}
