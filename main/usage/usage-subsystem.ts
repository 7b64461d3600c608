/*
 * Builds the metrics client, the install funnel and the event queue on one backend and ties them
 * to the application's hooks. The first account it is told of describes the state at launch and
 * starts the funnel; a signed-in account after that counts as a sign-in. Deferred start, resume
 * and quit then send what is due.
 */
import { join } from 'node:path'
import { isRecord } from '../../common/values.ts'
import type { Folders } from '../../platform/folders.ts'
import type { BackendApi } from '../accounts/backend-api.ts'
import type { Device } from '../accounts/device.ts'
import type { AccountScope } from '../basics/account-scope.ts'
import { packaged } from '../basics/build.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import { AnalyticsClient } from './analytics-client.ts'
import { recoverDownloadId } from './download-id.ts'
import { AccountEventQueue } from './event-queue.ts'
import { InstallTracker } from './install-tracker.ts'
import { isAccepted } from './track.ts'

const TELEMETRY_TIMEOUT_MS = 15_000

interface UsageDeps {
  folders: Folders
  device: Device
  account: () => AccountScope
  backend: Pick<BackendApi, 'request' | 'getSupabaseBearer'>
}

/** The first subsystem to follow the account: see `InstallTracker.bootstrap`. */
export function createUsageSubsystem({ folders, device, account, backend }: UsageDeps) {
  const { userData } = folders
  // A separate data folder switches the metrics off, and the funnel too unless the tracking test
  // is on.
  const isEphemeral = Boolean(process.env.PELLWYN_USERDATA_DIR)
  const isTrackingTest = process.env.TAVRINE_TRACKING_TEST === '1'
  const shared = { userData, backend }
  const analytics = new AnalyticsClient({
    ...shared,
    enabled: !isEphemeral,
    account,
    deviceContext: device.deviceContext,
  })
  const funnel = new InstallTracker({
    ...shared,
    enabled: !isEphemeral || isTrackingTest,
    isTestRun: !packaged || isTrackingTest,
    device,
    recoverDownloadId: () => recoverDownloadId(folders.downloads),
  })
  // The signal comes from the scope the queue was opened with, so a batch stays bound to the
  // account that produced it.
  const events = new AccountEventQueue(join(userData, 'telemetry'), async ({ signal }, batch) => {
    const response = await backend.request('/api/telemetry', {
      body: { client: 'desktop', events: batch },
      account: signal,
      timeoutMs: TELEMETRY_TIMEOUT_MS,
      withDevice: true,
    })
    return isAccepted(response)
  })

  let isLaunch = true
  const hooks: Subsystem = {
    registerHandlers: handle =>
      handle('analytics', {
        // The argument types are checked at run time: a metric that is no string is ignored, while
        // unusable properties or markers are left out and the metric is still sent.
        track: (metric, properties, once) => {
          if (typeof metric !== 'string') return
          analytics.track(metric, {
            properties: isRecord(properties) ? properties : undefined,
            once: typeof once === 'string' ? once : undefined,
          })
        },
        signInScreenShown: () => funnel.signInScreenShown(),
      }),
    followAccount: scope => {
      events.openAccount(scope)
      if (isLaunch) {
        funnel.bootstrap()
        void funnel.onLaunch(scope.userId !== null)
      } else if (scope.userId) {
        // Does nothing once the funnel is closed, so later account changes add no second
        // completion.
        void funnel.signInCompleted()
        // The marker file is per user, so signing in again sends nothing after an accepted report.
        analytics.track('First Sign-In', { once: 'account' })
      }
      isLaunch = false
    },
    startDeferred: () => {
      analytics.track('App Opened')
      // once more if it was refused before
      analytics.track('First Sign-In', { once: 'account' })
    },
    resume: () => events.flush(),
    // Quitting does not wait for the upload; events leave the queue only once accepted.
    quit: () => void events.flush(),
  }
  return { ...hooks, analytics, funnel, addUsageEvent: events.add }
}
