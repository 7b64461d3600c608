/*
 * Prepares an account, a vault and meetings in the running app by calling its bridge from within
 * the page. Callbacks given to evaluate run in the browser and can't see variables here, so values
 * go in as arguments and results come back to be unwrapped, a failure becoming a thrown error.
 * Replies can also be faked at the page's WebSocket.
 */
import type { Page } from 'playwright-core'
import type { IpcResult } from '../../bridge/contract.ts'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { DAY_MS } from '../../common/clock.ts'
import type { VaultOp } from '../../common/identity/vault-op.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

export function dataOf<Data>(result: IpcResult<Data>): Data {
  if (!result.success) throw new Error(result.error ?? result.code)
  return result.data as Data
}

/** A new account whose memory is open. */
export async function signUp(page: Page, email: string): Promise<void> {
  dataOf(await page.evaluate(email => pellwyn.auth.signUp(email, 'a long password'), email))
  await page.getByRole('searchbox').waitFor()
  // The search box can show before the memory answers, so this asks every 50 ms until it succeeds;
  // it has no limit of its own.
  await page.evaluate(async () => {
    while (!(await pellwyn.memory.hub()).success) await new Promise(resolve => setTimeout(resolve, 50))
  })
}

export async function editVault(page: Page, operations: VaultOp[]) {
  return dataOf(
    await page.evaluate(json => pellwyn.vault.applyEdit(JSON.parse(json)), JSON.stringify(operations)),
  )
}

/** Saves a meeting of the user with the people who say these lines. */
export async function saveMeeting(
  page: Page,
  title: string,
  daysAgo: number,
  said: Array<[speaker: string, text: string]>,
): Promise<string> {
  const id = dataOf(await page.evaluate(() => pellwyn.files.generateMeetingId()))
  // "Me" comes first and so has speaker id 0, even without a line. If Ann, Me and Ann speak, the
  // ids of the lines are 1, 0 and 1.
  const labels = [...new Set(['Me', ...said.map(([speaker]) => speaker)])]
  const metadata = {
    meeting_id: id,
    title,
    title_source: 'user' as const,
    date: new Date(Date.now() - daysAgo * DAY_MS).toISOString(),
    duration_seconds: 1800,
    languages_detected: ['en'],
    speakers: labels.map((label, id) => ({ id, label })),
  }
  const lines = said.map(([speaker, text], i) => ({
    speaker_id: labels.indexOf(speaker),
    text,
    start: i * 10,
    end: i * 10 + 9,
    words: [],
  }))
  dataOf(
    await page.evaluate(([id, metadata, lines]) => pellwyn.files.saveMeeting(id, metadata, [...lines]), [
      id,
      metadata,
      lines,
    ] as const),
  )
  const meetings = dataOf(await page.evaluate(() => pellwyn.files.getMeetingsList()))
  await page.evaluate(meetings => __meetingStore.getState().setMeetings(meetings), meetings)
  return id
}

/** Runs the work while requests on these channels get these replies instead of the main process's. */
export async function withReplies<Result>(
  page: Page,
  replies: Record<string, IpcResult<unknown>>,
  work: () => Promise<Result>,
): Promise<Result> {
  const texts = Object.fromEntries(
    Object.entries(replies).map(([channel, reply]) => [channel, JSON.stringify(reply)]),
  )
  const restore = await page.evaluateHandle(texts => {
    const { send } = WebSocket.prototype
    // Patching the prototype also reaches sockets that are already open.
    WebSocket.prototype.send = function (data) {
      const { id, channel } = String(data).startsWith('{') ? JSON.parse(String(data)) : { id: 0, channel: '' }
      if (!texts[channel]) return send.call(this, data)
      const reply = `{"t":"answer","id":${id},"value":${texts[channel]}}`
      // The reply carries the request's id and arrives in a later task, after send has returned,
      // as a real one would.
      setTimeout(() => this.dispatchEvent(new MessageEvent('message', { data: reply })))
    }
    return () => {
      WebSocket.prototype.send = send
    }
  }, texts)
  // Puts the real send back even when the work rejects.
  return work().finally(() => restore.evaluate(run => run()))
}
