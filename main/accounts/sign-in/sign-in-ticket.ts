import { randomBytes } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** The local services' sign-in pages let nobody in without a one-time ticket; see `local-services/accounts/tickets.ts`. */
export function withSignInTicket(address: string, ticketFolder: string | undefined): string {
  const url = new URL(address)
  if (!ticketFolder || url.hostname !== '127.0.0.1') return address
  const ticket = randomBytes(24).toString('hex')
  mkdirSync(ticketFolder, { recursive: true, mode: 0o700 })
  writeFileSync(join(ticketFolder, ticket), '')
  url.searchParams.set('ticket', ticket)
  return url.href
}
