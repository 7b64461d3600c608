import { readFileSync } from 'node:fs'
import { WEB_BASE } from '../../common/product.ts'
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
}

const builtIn: ServiceHosts = {
  webBase: WEB_BASE,
  backendUrl: 'https://accounts.tavrine.example',
  backendPublicKey: 'public',
  llmGateway: 'https://models.tavrine.example',
  sttApi: 'https://speech.tavrine.example',
  sttLive: 'wss://speech-live.tavrine.example',
  sttBackup: 'wss://speech-backup.tavrine.example',
  blobStore: 'https://blobs.tavrine.example',
  blobApi: 'https://blobs-api.tavrine.example',
}

/**
 * The hosts of this start. An unpackaged build may bring its own in a JSON file that TAVRINE_HOSTS names; any
 * host left out keeps its built-in value. Null: none are configured, and the local services take their place.
 */
export function configuredHosts(
  packaged: boolean,
  env: NodeJS.ProcessEnv = process.env,
): ServiceHosts | null {
  if (packaged) return builtIn
  if (!env.TAVRINE_HOSTS) return null
  const given: unknown = JSON.parse(readFileSync(env.TAVRINE_HOSTS, 'utf8'))
  if (!isRecord(given)) throw new Error(`${env.TAVRINE_HOSTS} must hold a JSON object of service hosts.`)
  const unknown = Object.keys(given).filter(key => !Object.hasOwn(builtIn, key))
  if (unknown.length) throw new Error(`${env.TAVRINE_HOSTS} names unknown hosts: ${unknown.join(', ')}.`)
  return { ...builtIn, ...given }
}
