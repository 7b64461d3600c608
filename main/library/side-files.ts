import type { ChatMessage, MeetingNotes } from '../../common/meeting.ts'
import { isRecord } from '../../common/values.ts'
import { readJsonFile } from '../basics/atomic-file.ts'
import { readRecord } from './meeting-folder.ts'

// Users edit these files and other devices write them: what a page could not show is left out here.

export async function readChat(path: string): Promise<ChatMessage[]> {
  const isChat = (value: unknown): value is { messages: unknown[] } =>
    isRecord(value) && Array.isArray(value.messages)
  return (await readJsonFile(path, isChat))?.messages.filter(isChatMessage) ?? []
}

/** `chat` with those of the others that it lacks. */
export function withMissingMessages(chat: ChatMessage[], others: ChatMessage[]): ChatMessage[] {
  return [...chat, ...withoutMessages(others, chat)]
}

/** Keeps what came into the stored chat after the writer of `messages` had read it as `read`. */
export function withNewMessages(
  messages: ChatMessage[],
  stored: ChatMessage[],
  read: ChatMessage[],
): ChatMessage[] {
  return withMissingMessages(messages, withoutMessages(stored, read))
}

/** One for one: the same question may be asked twice. */
function withoutMessages(messages: ChatMessage[], others: ChatMessage[]): ChatMessage[] {
  const [keys, unmet] = [messageKeys(messages), messageKeys(others)]
  return messages.filter((_, i) => {
    const at = unmet.indexOf(keys[i]!)
    if (at >= 0) unmet.splice(at, 1)
    return at < 0
  })
}

/** A question and its answer stay together, since either may come again. What comes with an answer may change later. */
function messageKeys(messages: ChatMessage[]): string[] {
  const keys = messages.map(
    ({ research, role, at, content }) => research?.taskId ?? JSON.stringify([role, at, content]),
  )
  return messages.map(({ role, research }, i) => {
    if (research) return keys[i]!
    if (role === 'assistant') return `${keys[i - 1]} ${keys[i]}`
    return messages[i + 1]?.role === 'assistant' ? `${keys[i]} ${keys[i + 1]}` : keys[i]!
  })
}

function isChatMessage(value: unknown): value is ChatMessage {
  if (!isRecord(value) || typeof value.content !== 'string') return false
  return !value.lookup || (isRecord(value.lookup) && isListOf(value.lookup.sources, isRecord))
}

export async function readNotes(path: string): Promise<MeetingNotes | null> {
  const notes = await readRecord<MeetingNotes>(path)
  return notes?.version === 1 && isListOf(notes.sections, isSection) ? notes : null
}

function isSection(value: unknown): boolean {
  const isBullet = (bullet: unknown) => isRecord(bullet) && typeof bullet.text === 'string'
  return isRecord(value) && typeof value.title === 'string' && isListOf(value.bullets, isBullet)
}

function isListOf(value: unknown, isItem: (item: unknown) => boolean): boolean {
  return Array.isArray(value) && value.every(isItem)
}
