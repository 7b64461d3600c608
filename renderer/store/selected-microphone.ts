import { readStored, writeStored } from '../kit/page-storage.ts'

const KEY = 'tavrine.selectedMicId'

/** The microphone chosen last on this computer; "default" follows the system. */
export function storedMicId(): string {
  return readStored(KEY) || 'default'
}

export function storeMicId(id: string): void {
  writeStored(KEY, id)
}
