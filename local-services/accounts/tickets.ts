import { rmSync, statSync } from 'node:fs'
import { join } from 'node:path'

const LIFETIME_MS = 15 * 60_000

/**
 * The stand-in for Google and Apple asks for no password, so it needs proof that this user's application opened
 * it: a ticket, which is the name of a file that the application left in a folder that only this user can write.
 */
export function redeemTicket(folder: string, ticket: string | null): boolean {
  if (!ticket || !/^[0-9a-f]{48}$/.test(ticket)) return false
  const file = join(folder, ticket)
  const stats = statSync(file, { throwIfNoEntry: false })
  rmSync(file, { force: true })
  return stats !== undefined && Date.now() - stats.mtimeMs < LIFETIME_MS
}
