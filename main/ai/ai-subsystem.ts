/*
 * Wires up the language model side of the app. The gateway comes first, because the client and the
 * summary generator both send through that one object. Nothing is registered until the caller
 * hands a `Handle` to `registerHandlers`.
 */
import type { BackendApi } from '../accounts/backend-api.ts'
import type { Handle } from '../basics/requests.ts'
import type { RecordingService } from '../library/recording-service.ts'
import type { ServiceEndpoints } from '../settings/service-endpoints.ts'
import type { ServiceHosts } from '../settings/service-hosts.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import type { Track } from '../usage/track.ts'
import { LlmClient } from './llm-client.ts'
import { LlmGateway } from './llm-gateway.ts'
import { chatModelName } from './meeting-request.ts'
import { SummaryGenerator } from './summary-generator.ts'
import { registerSummaryHandlers } from './summary-requests.ts'

interface AiDeps {
  endpoints: ServiceEndpoints
  hosts: ServiceHosts
  settings: SettingsStore
  backend: BackendApi
  recordings: RecordingService
  track: Track
  /**
   * A function, so the name can be asked for when it is needed; null when there is none.
   */
  selfName: () => string | null
}

export type AiSubsystem = ReturnType<typeof createAiSubsystem>

export function createAiSubsystem(deps: AiDeps) {
  const { endpoints, hosts, settings, backend, recordings, track, selfName } = deps
  const gateway = new LlmGateway({
    endpoints,
    webBase: hosts.webBase,
    settings,
    backend,
  })
  // The model's name is passed as a function too, so it isn't fixed at the moment of wiring.
  const llm = new LlmClient(gateway, () => chatModelName(settings, gateway))
  const summaries = new SummaryGenerator({
    gateway,
    settings,
    library: recordings,
    selfNameProvider: selfName,
  })
  return {
    gateway,
    /** The one client that every subsystem shares. */
    llm,
    summaries,
    registerHandlers: (handle: Handle) =>
      registerSummaryHandlers(handle, { summaries, library: recordings, track }),
  }
}
