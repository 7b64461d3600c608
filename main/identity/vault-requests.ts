/*
 * Answers the pages' requests about the vault: it checks and tidies the input, hands the work to
 * the vault, the chat, the extraction or the cleanup, and projects the resulting store before
 * replying. Work that takes time is tied to the account that was active when the request came in,
 * so a reply fails if the user changes meanwhile. Chat deltas and rebuild progress are pushed to
 * the main window while their request is still running.
 */
import { asBytes } from '../../bridge/contract.ts'
import { isSyncVaultOp } from '../../common/identity/vault-op.ts'
import type { VaultStore } from '../../common/identity/vault-store.ts'
import { isRecord, listOf } from '../../common/values.ts'
import { logError } from '../basics/error-log.ts'
import type { Push } from '../basics/push.ts'
import { type Handle, textOf } from '../basics/requests.ts'
import { mainText } from '../texts/main-text.ts'
import { cleanupApply, cleanupScan } from './cleanup/cleanup.ts'
import type { HomeChat } from './home-chat/home-chat.ts'
import type { MeetingExtraction } from './learning/meeting-extraction.ts'
import { createFromText, smartNote } from './learning/note-capture.ts'
import type { VaultContext } from './vault-context.ts'

export interface VaultServices {
  context: VaultContext
  homeChat: HomeChat
  extraction: MeetingExtraction
  /** The spoken lines of 16 kHz mono audio; none when no speech service is set up. */
  transcribe: (samples: Float32Array, language?: string) => Promise<Array<{ text: string }>>
  sendToMainWindow: Push
}

/** Every store that goes to a page is the projected one. */
export function registerVaultHandlers(handle: Handle, services: VaultServices): void {
  const { context, homeChat, extraction, transcribe, sendToMainWindow } = services
  const { vault } = context
  // The scope is read before the wait. Read afterwards, it would be the new user's after a
  // sign-in, and the check in `project` would let the earlier account's store through. Other
  // fields of the result, such as `changes`, pass unaltered.
  const projected = async <T extends { store: VaultStore }>(work: Promise<T>): Promise<T> => {
    const scope = vault.account()
    const result = await work
    return { ...result, store: vault.project(result.store, scope) }
  }

  handle('vault', {
    get: () => vault.getProjectedStore(),
    ask: async request => {
      const scope = vault.account()
      const { requestId, question, messages = [] } = request
      // The request id goes with each piece of text, so that the page can tell which question it
      // belongs to.
      const onDelta = (delta: string) => sendToMainWindow('vault:delta', { requestId, delta })
      const answer = await homeChat.askHome(
        { ...request, question: textOf(question), messages },
        onDelta,
        scope,
      )
      return { ...answer, store: await vault.getProjectedStore(scope) }
    },
    cancel: requestId => homeChat.cancel(requestId),
    applyEdit: async ops => {
      // One bad item refuses the whole batch. The record check comes first, so `isSyncVaultOp`
      // sees only objects; operations it recognises are not accepted from a page.
      if (!Array.isArray(ops) || !ops.every(isRecord) || ops.some(isSyncVaultOp))
        throw new Error(mainText('errors.invalidRequest'))
      return (await projected(vault.applyRouted(ops, 'manual'))).store
    },
    createFromText: text => projected(createFromText(context, textOf(text))),
    smartNote: (entity, note) => projected(smartNote(context, textOf(entity), textOf(note))),
    cleanupScan: () => cleanupScan(context),
    cleanupApply: ids => projected(cleanupApply(context, listOf(ids))),
    undoLast: async () => {
      // Null means there was no snapshot to go back to, and it reaches the page as null.
      const store = await vault.undoLast()
      return store && vault.project(store)
    },
    extractMeeting: async meetingId => {
      if (typeof meetingId !== 'string' || !meetingId.trim())
        throw new Error(mainText('errors.meetingIdRequired'))
      // One scope serves both the extraction and the projection, so the two can't end up with
      // different accounts.
      const scope = vault.account()
      return vault.project(await extraction.extractFromMeeting(meetingId.trim(), scope), scope)
    },
    rebuild: async () => {
      const scope = vault.account()
      const onProgress = (done: number, total: number) =>
        sendToMainWindow('vault:rebuildProgress', { done, total })
      return vault.project(await extraction.rebuildFromAllMeetings(scope, onProgress), scope)
    },
    transcribeVoiceNote: async (audio, language) => {
      // copied, because floats must start at a multiple of four bytes
      const { buffer, length } = new Uint8Array(asBytes(audio))
      // Fewer than four bytes hold no whole sample, so the speech service isn't asked. Otherwise
      // leftover bytes are dropped: 10 bytes give 2 samples, and the last 2 bytes are ignored.
      if (length < 4) return ''
      const lines = await transcribe(new Float32Array(buffer, 0, Math.floor(length / 4)), language).catch(
        error => {
          // Logged here and thrown on, so the page still learns that it failed and doesn't take it
          // for silence.
          logError('vault', 'transcribeVoiceNote failed', error)
          throw error
        },
      )
      // Blank lines would leave double spaces: " Hi ", "" and "there" become "Hi there".
      return lines
        .map(({ text }) => text.trim())
        .filter(Boolean)
        .join(' ')
    },
  })
}
