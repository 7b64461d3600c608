const KEY = 'tavrine.selectedMicId'

/** The microphone chosen last on this computer; "default" follows the system. */
export function storedMicId(): string {
  try {
    return localStorage.getItem(KEY) || 'default'
  } catch {
    return 'default'
  }
}

export function storeMicId(id: string): void {
  try {
    localStorage.setItem(KEY, id)
  } catch {
    // the choice still holds until the window closes
  }
}
