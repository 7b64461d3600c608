/*
 * Connects the company features to the rest of the main process. One set of dependencies is built
 * at creation and a client is made from it for the current account; `followAccount` swaps in a new
 * client when the account changes. Page requests, the recording and key hooks and the push
 * listener look up `client` when they fire, so they reach the present account without being
 * registered again. The file of pending choices is shared by the successive clients.
 */
import { join } from 'node:path'
import type { Dialogs } from '../../platform/dialogs.ts'
import type { BackendClient } from '../accounts/backend-client.ts'
import type { KeyService } from '../accounts/keys/key-service.ts'
import type { AccountScope } from '../basics/account-scope.ts'
import { inBackground } from '../basics/in-background.ts'
import type { Push } from '../basics/push.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import type { RecordingService } from '../library/recording-service.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import { type CompanyClientDeps, createCompanyClient } from './client.ts'
import type { CompanyOperations } from './context.ts'
import type { MeetingChat } from './meeting-chat.ts'
import { PendingVisibilityFile } from './pending-visibility.ts'

interface CompanyDeps {
  folders: { userData: string; downloads: string }
  webBase: string
  account: { current: () => AccountScope }
  auth: { isConfigured: () => boolean; getClient: () => BackendClient }
  keys: Pick<KeyService, 'configure'>
  backend: CompanyClientDeps['backend']
  settings: Pick<SettingsStore, 'get'>
  recordings: Pick<RecordingService, 'getMeetingsList' | 'getMeetingData' | 'beforeNewMeeting'>
  meetingChat: MeetingChat
  /** Subscribes to every successful cloud push of a meeting. */
  onMeetingPushed: (listener: (meetingId: string) => void) => unknown
  dialogs: Pick<Dialogs, 'chooseSavePath'>
  openOutside: (address: string) => unknown
  sendToMainWindow: Push
}

export function createCompanySubsystem(deps: CompanyDeps): Subsystem {
  const { folders, auth } = deps
  const pending = new PendingVisibilityFile(folders.userData, meetingId =>
    deps.sendToMainWindow('company:visibilityChanged', meetingId),
  )
  // Reused for each later client. `webBase` is therefore settled once, here, while functions such
  // as `tables` and `letterLanguage` ask their service on each call.
  const clientDeps: CompanyClientDeps = {
    webBase: auth.isConfigured() ? deps.webBase : '',
    backend: deps.backend,
    tables: scope => auth.getClient().scopedTo(scope),
    pending,
    // Falsy for a meeting without local data as well as for one whose metadata has no `synced_at`.
    isUploaded: async meetingId => {
      const meeting = await deps.recordings.getMeetingData(meetingId)
      return meeting && meeting.metadata.synced_at !== undefined
    },
    meetingChat: deps.meetingChat,
    listMeetings: () => deps.recordings.getMeetingsList(),
    letterLanguage: () => (deps.settings.get('uiLanguage') === 'en' ? 'en' : 'ja'),
    chooseCsvPath: fileName =>
      deps.dialogs.chooseSavePath('CSV', join(folders.downloads, fileName), {
        name: 'CSV',
        extensions: ['csv'],
      }),
    openOutside: deps.openOutside,
    push: deps.sendToMainWindow,
  }
  let client = createCompanyClient(clientDeps, deps.account.current())
  // The arrow function matters: handing over `client.expectMeeting` itself would tie the hook to
  // the first account's client.
  deps.recordings.beforeNewMeeting((...meeting) => client.expectMeeting(...meeting))
  deps.keys.configure({ beforeOptOut: () => client.closeMeetings() })

  return {
    registerHandlers: handle => {
      // The names are taken once, from the client present at registration, but each call finds its
      // operation in the current one. Clients of different accounts must therefore offer the same
      // operation names.
      const current = () => client.operations as Record<string, (...args: unknown[]) => unknown>
      const forwarders = Object.keys(current()).map(name => [
        name,
        (...args: unknown[]) => current()[name]?.(...args),
      ])
      handle('company', Object.fromEntries(forwarders) as CompanyOperations)
    },
    followAccount: scope => {
      // A repeated notice of the same scope keeps the client and its caches. The same user with a
      // new signal still gets a new client, because the old one is bound to the earlier signal.
      if (scope.userId === client.scope.userId && scope.signal === client.scope.signal) return
      client = createCompanyClient(clientDeps, scope)
      inBackground('company', 'the company identity could not be read', () => client.identity.announce())
    },
    start: () =>
      deps.onMeetingPushed(meetingId =>
        inBackground('company', 'a pending visibility choice failed', () =>
          client.applyPendingVisibility(meetingId),
        ),
      ),
  }
}
