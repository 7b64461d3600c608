/*
 * Reads a meeting's chat and notes from JSON and checks their shape before handing them on. The
 * two treat damage differently: a chat loses just its bad messages, while notes are taken whole or
 * not at all. Both rest on the same list check.
 */
import type { ChatMessage, MeetingNotes } from '../../common/meeting.ts'
import { isRecord } from '../../common/values.ts'
import { readJsonFile } from '../basics/atomic-file.ts'
import { readRecord } from './meeting-folder.ts'

// Users edit these files and other devices write them: what a page could not show is left out here.

export async function readChat(path: string): Promise<ChatMessage[]> {
  const isChat = (value: unknown): value is { messages: unknown[] } =>
    isRecord(value) && Array.isArray(value.messages)
  // A file without a usable list of messages gives an empty chat, not an error.
  return (await readJsonFile(path, isChat))?.messages.filter(isChatMessage) ?? []
}

function isChatMessage(value: unknown): value is ChatMessage {
  if (!isRecord(value) || typeof value.content !== 'string') return false
  // A message without a lookup is fine, but one that has it must bring a list of records as its
  // sources.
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

/**
 * An empty list passes, a missing one does not.
 */
function isListOf(value: unknown, isItem: (item: unknown) => boolean): boolean {
  return Array.isArray(value) && value.every(isItem)
}
