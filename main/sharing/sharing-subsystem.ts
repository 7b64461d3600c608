/*
 * Builds link sharing, the import of shared meetings and the live relay, and returns them with the
 * hooks that the application calls. Page requests arrive through the handlers, while recording
 * events go straight to the link updates. Pending revocations are drained at the deferred start,
 * after each later pull and on a change of account. Updates from shares and imports both reach the
 * main window as 'sync:updated'.
 */
import type { AuthService } from '../accounts/auth-service.ts'
import type { BackendApi } from '../accounts/backend-api.ts'
import type { AiSubsystem } from '../ai/ai-subsystem.ts'
import { chatModel } from '../ai/meeting-request.ts'
import { inBackground } from '../basics/in-background.ts'
import type { Push } from '../basics/push.ts'
import { textOf } from '../basics/requests.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import { ShareImporter, type ShareImporterDeps } from './import/share-importer.ts'
import { LinkUpdates } from './links/link-updates.ts'
import { PendingRevocations } from './links/revocations.ts'
import { ShareApi } from './links/share-api.ts'
import { ShareService, type ShareServiceDeps } from './links/share-service.ts'
import { LiveRelayManager } from './live/relay-manager.ts'

/**
 * The four omitted members are made inside createSharingSubsystem, so a caller can't supply them.
 */
interface SharingDeps
  extends Omit<ShareImporterDeps, 'api' | 'summaries' | 'askModel' | 'onUpdated'>,
    Pick<ShareServiceDeps, 'ownerDisplayName'> {
  webBase: string
  /** Subscribes to every pull of the meetings that has reached the backend. */
  onPulled: (listener: () => void) => unknown
  auth: Pick<AuthService, 'liveAccessToken'>
  backend: Pick<BackendApi, 'request' | 'getSupabaseBearer'>
  ai: Pick<AiSubsystem, 'gateway' | 'summaries'>
  settings: Pick<SettingsStore, 'get'>
  sendToMainWindow: Push
}

export function createSharingSubsystem(deps: SharingDeps) {
  const { webBase, auth, backend, ai, account } = deps
  // Shares, revocations and the importer all use this one instance.
  const api = new ShareApi(webBase, backend)
  const onUpdated = (id: string) => deps.sendToMainWindow('sync:updated', { ids: [id] })
  const shares = new ShareService({ ...deps, api, onUpdated })
  const links = new LinkUpdates({ ...deps, shares })
  // Subscribed at creation, not in startDeferred, so a meeting that changes in between is not
  // missed.
  deps.recordings.subscribeMeetingEvents((_, meetingId) => links.meetingChanged(meetingId))
  const revocations = new PendingRevocations(deps.userData, api, account)
  const importer = new ShareImporter({
    ...deps,
    api,
    summaries: ai.summaries,
    askModel: system => askWhichPerson(deps, system),
    onUpdated,
  })
  const relayDeps = { backend, getToken: () => auth.liveAccessToken() }
  // A function, not a value: the relay manager compares the id at the start of a meeting with the
  // id at each token request.
  const liveRelay = new LiveRelayManager(relayDeps, () => account().userId)
  let isStarted = false

  const hooks: Subsystem = {
    registerHandlers: handle => {
      handle('share', {
        // A page may leave the options out.
        create: (meetingId, options) => shares.createShare(meetingId, options ?? {}),
        get: meetingId => shares.getShare(meetingId),
        isPublished: meetingId => shares.isPublished(meetingId),
        prepare: meetingId => shares.prepareShare(meetingId),
        remove: meetingId => shares.removeShare(meetingId),
        import: link => importer.importFromUrl(textOf(link)),
      })
      handle('e2ee', { revokeOldShares: () => shares.revokeOldShares() })
      handle('live', {
        setContext: (meetingId, context) => liveRelay.setContext(meetingId, context),
        stop: meetingId => liveRelay.stop(meetingId),
        status: () => liveRelay.status(),
      })
    },
    followAccount: ({ userId }) => {
      // Before the deferred start nothing needs draining here, because startDeferred drains for
      // whichever account is current by then.
      if (isStarted) void revocations.drainPendingRevocations(userId)
    },
    startDeferred: () => {
      // Set before the first drain, so a change of account while it runs starts a drain of its
      // own.
      isStarted = true
      // Reads the account on each run, since it may have changed between two pulls.
      const drain = () => revocations.drainPendingRevocations(account().userId)
      // a meeting deleted offline must not stay public until the next start
      deps.onPulled(() => {
        void drain()
        inBackground('share', 'links could not be compared with their meetings', () => links.catchUp())
      })
      // Only this first drain is handed to the caller to wait for; those after a pull run
      // unawaited.
      return drain()
    },
    pageLost: () => liveRelay.stop(),
    // The relay's stop returns nothing to wait for, so quitting waits only for the links to
    // finish.
    quit: () => Promise.all([liveRelay.stop(), links.finish()]),
  }
  // The relay's start and pushUtterance have no handler above, so the recording side needs the
  // manager itself.
  return { ...hooks, links, revocations, liveRelay }
}

/**
 * The system text carries the whole question; the user message only demands the form of the
 * answer. Temperature 0 keeps the choice as steady as the model allows.
 */
function askWhichPerson({ ai: { gateway }, settings }: SharingDeps, system: string): Promise<string> {
  const request = {
    task: 'disambiguation',
    system,
    user: 'Decide now. Reply with the JSON object only.',
    provider: { sort: 'throughput' },
    reasoning: { effort: 'high' },
    max_tokens: 200,
    temperature: 0,
  } as const
  return chatModel(settings, gateway)(request, { title: 'Tavrine Share Import' })
}
