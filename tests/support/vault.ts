/** An identity store in a temporary folder, with the account, the library and the model in the test's hands. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { MeetingData } from '../../common/meeting.ts'
import { AccountTracker } from '../../main/basics/account-scope.ts'
import type { VaultContext } from '../../main/identity/vault-context.ts'
import { VaultManager } from '../../main/identity/vault-manager.ts'
import { indexEntryOf, meetingDataOf, type TestMeeting } from './memory.ts'

/**
 * Whatever the vault asks of its surroundings is answered from the variables here, which the test
 * can change through the returned object. The user 'ada' is signed in before the first vault is
 * made.
 */
export function openTestVault(...meetings: TestMeeting[]) {
  const userData = mkdtempSync(join(tmpdir(), 'tavrine-vault-'))
  onTestFinished(() => rmSync(userData, { recursive: true }))
  const account = new AccountTracker()
  const signIn = (userId: string | null) => account.set({ userId, email: null })
  signIn('ada')

  const library = new Map<string, MeetingData>(meetings.map(meeting => [meeting.id, meetingDataOf(meeting)]))
  /** What the model says next; a streamed reply comes one character at a time. */
  const replies: Array<string | (() => Promise<string>)> = []
  const prompts: string[] = []
  // Notes the system prompt, then takes the oldest entry of `replies`. A function runs only when
  // its turn comes, so it can delay or fail a reply. With no entries left, the answer is an empty
  // string.
  const reply = async (system: string) => {
    prompts.push(system)
    const next = replies.shift() ?? ''
    return typeof next === 'string' ? next : next()
  }
  // Makes another manager over the same folder and account, while `context.vault` stays the first
  // one.
  const restart = () => new VaultManager({ userData, account: account.current })
  const context: VaultContext = {
    vault: restart(),
    library: {
      getMeetingsList: async () => [...library.values()].map(indexEntryOf),
      getMeetingData: async id => library.get(id) ?? null,
    },
    model: {
      complete: reply,
      async stream({ system, onDelta, signal }) {
        const text = await reply(system)
        // Checked once, between the finished reply and its first character, so an abort during the
        // reply delivers no characters at all.
        signal.throwIfAborted()
        for (const character of text) onDelta(character)
        return text
      },
    },
  }
  return { context, vault: context.vault, userData, account, signIn, restart, replies, prompts }
}
