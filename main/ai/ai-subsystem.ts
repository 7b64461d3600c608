import type { BackendApi } from '../accounts/backend-api.ts'
import { inBackground } from '../basics/in-background.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import type { RecordingService } from '../library/recording-service.ts'
import type { ServiceEndpoints } from '../settings/service-endpoints.ts'
import type { ServiceHosts } from '../settings/service-hosts.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import type { Track } from '../usage/track.ts'
import { LlmClient } from './llm-client.ts'
import { LlmGateway } from './llm-gateway.ts'
import type { UsageReport } from './llm-usage.ts'
import { SummaryGenerator } from './summary-generator.ts'
import { registerSummaryHandlers } from './summary-requests.ts'

interface AiDeps {
  endpoints: ServiceEndpoints
  hosts: ServiceHosts
  settings: SettingsStore
  backend: BackendApi
  recordings: RecordingService
  track: Track
  selfName: () => string | null
}

export interface AiSubsystem extends Subsystem {
  gateway: LlmGateway
  /** The one client that every subsystem shares. */
  llm: LlmClient
  summaries: SummaryGenerator
  /** For a client that calls the gateway by itself. */
  onUsage: (report: UsageReport) => void
  subscribeLlmUsage: (listener: (report: UsageReport) => void) => void
}

export function createAiSubsystem(deps: AiDeps): AiSubsystem {
  const { endpoints, hosts, settings, backend, recordings, track, selfName } = deps
  const gateway = new LlmGateway({
    endpoints,
    webBase: hosts.webBase,
    settings,
    backend,
  })
  const usageListeners: Array<(report: UsageReport) => void> = []
  const onUsage = (report: UsageReport) => {
    for (const listener of usageListeners)
      inBackground('llm', 'recording usage failed', () => listener(report))
  }
  const llm = new LlmClient({
    gateway,
    defaultModel: () => settings.get('chatLlmModel') || endpoints.modelChat,
    onUsage,
  })
  const summaries = new SummaryGenerator({
    gateway,
    settings,
    library: recordings,
    selfNameProvider: selfName,
  })
  return {
    gateway,
    llm,
    summaries,
    onUsage,
    subscribeLlmUsage: listener => usageListeners.push(listener),
    registerHandlers: handle => registerSummaryHandlers(handle, { summaries, library: recordings, track }),
  }
}
