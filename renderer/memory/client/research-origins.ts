/*
 * Remembers in which chat the answer of a research task belongs, and which chats are on screen
 * now. The first is loaded from page storage on first use and written back at each change; the
 * second is a count kept in memory only. Both describe a chat as a `ResearchOrigin`, which
 * `originKey` turns into text for the count.
 */
import type { ResearchTask } from '../../../common/memory/research.ts'
import { isRecord, parseJson } from '../../../common/values.ts'
import { readStored, writeStored } from '../../kit/page-storage.ts'

/** The chat in which the answer of a research task belongs. */
export type ResearchOrigin = { kind: 'meeting'; meetingId: string } | { kind: 'home'; convId: string }

const STORAGE_KEY = 'tavrine.researchChats'
const MAX_ORIGINS = 200

let origins: Map<string, ResearchOrigin> | undefined
const openChats = new Map<string, number>()

export function rememberResearchOrigin(taskId: string, origin: ResearchOrigin): void {
  // A Map keeps the order of insertion, so cutting from the end drops the oldest: the 201st task
  // pushes out the first.
  origins = new Map([...loadOrigins().set(taskId, origin)].slice(-MAX_ORIGINS))
  writeStored(STORAGE_KEY, JSON.stringify(Object.fromEntries(origins)))
}

export function researchOriginOf({
  id,
  origin,
  originMeetingId,
}: Pick<ResearchTask, 'id' | 'origin' | 'originMeetingId'>): ResearchOrigin | null {
  const isFromMeeting = originMeetingId && (origin === 'meeting_chat' || origin === 'live_chat')
  // A remembered chat wins. The meeting named by the task itself is the fallback, and only for
  // tasks begun in a meeting's chat.
  return loadOrigins().get(id) ?? (isFromMeeting ? { kind: 'meeting', meetingId: originMeetingId } : null)
}

/** A chat on screen fills in its own research answers. Call the returned function when it leaves the screen. */
export function markChatOpen(origin: ResearchOrigin): () => void {
  const key = originKey(origin)
  const count = (change: number) => openChats.set(key, (openChats.get(key) ?? 0) + change)
  // Keeps a second call from lowering the count again, which would mark the chat closed while
  // another view still shows it.
  let released = false
  count(1)
  return () => {
    if (!released) count(-1)
    released = true
  }
}

export function isChatOpen(origin: ResearchOrigin | null | undefined): boolean {
  return Boolean(origin && openChats.get(originKey(origin)))
}

export function originKey(origin: ResearchOrigin): string {
  return origin.kind === 'meeting' ? `meeting:${origin.meetingId}` : `home:${origin.convId}`
}

function loadOrigins(): Map<string, ResearchOrigin> {
  if (!origins) {
    const stored = parseJson(readStored(STORAGE_KEY) ?? '')
    origins = new Map(isRecord(stored) ? (Object.entries(stored) as Array<[string, ResearchOrigin]>) : [])
  }
  return origins
}
