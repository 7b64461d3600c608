/*
 * Builds the parts around one account tracker, and hands out `signIn` as the one switch that moves
 * them all. Overrides come last in the options, so a test can replace any of the defaults, such as
 * the missing sync.
 */
import { join } from 'node:path'
import { AccountTracker } from '../../main/basics/account-scope.ts'
import { VaultManager } from '../../main/identity/vault-manager.ts'
import { createMemorySubsystem, type MemoryDeps } from '../../main/memory/memory-subsystem.ts'
import { openLibrary } from '../support/library.ts'
import { meetingDataOf, type TestMeeting } from '../support/memory.ts'

/** The real library, identity store and memory on one folder, wired as in the application, without a model. */
export function openHost(profile: string, overrides: Partial<MemoryDeps> = {}) {
  const { userData, recordings } = openLibrary(profile)
  const account = new AccountTracker()
  const vault = new VaultManager({ userData, account: account.current })
  // Calls for text fail at once instead of hanging, while embeddings come back as null.
  const noModel = () => Promise.reject(new Error('no model'))
  const { host } = createMemorySubsystem({
    userData,
    vault,
    recordings,
    llm: { complete: noModel, stream: noModel, embed: async () => null },
    dialogs: { chooseSavePath: async () => join(profile, 'export.json') },
    push: () => {},
    addUsageEvent: () => {},
    subscribeLlmUsage: () => {},
    isRecording: () => false,
    uiLanguage: () => 'en',
    createSync: null,
    ...overrides,
  })
  // The library changes its user first, so it already belongs to the new account when the host
  // reacts.
  account.follow(scope => {
    recordings.setLibraryUser(scope.userId)
    host.followAccount(scope)
  })
  return {
    userData,
    recordings,
    vault,
    host,
    // Null signs out.
    signIn: (userId: string | null) => account.set({ userId, email: null }),
    async saveMeeting(meeting: TestMeeting) {
      const { metadata, utterances } = meetingDataOf(meeting)
      await recordings.saveMeeting(meeting.id, metadata, utterances)
    },
  }
}
