/** A remembered choice among a few; anything else in the storage, or no storage at all, gives the default. */
export function readStoredChoice<Choice extends string>(
  key: string,
  allowed: readonly Choice[],
  fallback: Choice,
): Choice {
  try {
    const stored = localStorage.getItem(key)
    return allowed.find(choice => choice === stored) ?? fallback
  } catch {
    return fallback
  }
}

export function writeStoredChoice(key: string, value: string): void {
  try {
    localStorage.setItem(key, value)
  } catch {
    // the choice then holds until the page is loaded again
  }
}
