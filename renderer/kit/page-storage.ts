import { useState } from 'react'

/** Small preferences of this computer. Storage may be full or switched off, which must never break a page. */

export function readStored(key: string, whenUnusable: string | null = null): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return whenUnusable
  }
}

export function writeStored(key: string, value: string): void {
  try {
    localStorage.setItem(key, value)
  } catch {
    // the choice still holds until the window closes
  }
}

/** One of a few choices; anything else in the storage gives the default. */
export function readStoredChoice<Choice extends string>(
  key: string,
  allowed: readonly Choice[],
  fallback: Choice,
): Choice {
  const stored = readStored(key)
  return allowed.find(choice => choice === stored) ?? fallback
}

/** `useState` for such a choice. */
export function useStoredChoice<Choice extends string>(
  key: string,
  allowed: readonly Choice[],
  fallback: Choice,
): [choice: Choice, choose: (next: Choice) => void] {
  const [choice, setChoice] = useState(() => readStoredChoice(key, allowed, fallback))
  const choose = (next: Choice) => {
    writeStored(key, next)
    setChoice(next)
  }
  return [choice, choose]
}

export function removeStored(key: string): void {
  try {
    localStorage.removeItem(key)
  } catch {
    // then nothing was stored either
  }
}

/** All that was stored under names with this account's id. */
export function removeStoredOf(userId: string): void {
  try {
    for (const key of Object.keys(localStorage)) if (key.includes(userId)) localStorage.removeItem(key)
  } catch {
    // then nothing was stored either
  }
}
