import { readFileSync } from 'node:fs'
import type { Socket } from 'node:net'

const READS = 3
/** With what stands before the address of a socket that speaks IPv4. */
const TABLES = [
  ['/proc/net/tcp', ''],
  ['/proc/net/tcp6', '0000000000000000FFFF0000'],
] as const

/** A sandbox may hide its sockets. Once one was listed, a missing one is a reason to refuse. */
let hidesSockets = true

/**
 * Whether the program at the other end of a loopback connection runs as this user. Only Linux lists who owns a
 * socket; elsewhere everybody passes.
 */
export function isSameUser(socket: Socket): boolean {
  if (process.platform !== 'linux') return true
  const here = endpoint(socket.localAddress, socket.localPort)
  const there = endpoint(socket.remoteAddress, socket.remotePort)
  // a peer that has hung up already has no address
  if (!here || !there) return false
  // the system lists in pieces, and may skip a socket when others end meanwhile
  for (let i = 0; i < READS; i++) {
    for (const [file, prefix] of TABLES) {
      const table = readTable(file)
      if (table === null) return false
      const at = table.indexOf(` ${prefix}${there} ${prefix}${here} `)
      if (at >= 0) return ownerOf(table.slice(at, table.indexOf('\n', at))) === process.geteuid?.()
      if (table.includes(` ${prefix}${here} `)) hidesSockets = false
    }
    if (hidesSockets) return true
  }
  return false
}

/** Null for a socket that its program has closed: it is listed as root's, without a number of its own. */
function ownerOf(line: string): number | null {
  const [, , , , , , uid, , inode] = line.trim().split(/\s+/)
  return inode === '0' ? null : Number(uid)
}

/** An address and port as the system lists them: the bytes of IPv4 in the order of this machine, in hex. */
function endpoint(address: string | undefined, port: number | undefined): string | null {
  if (!address || port === undefined) return null
  const bytes = address.replace('::ffff:', '').split('.').map(Number)
  const hex = (value: number, digits: number) => value.toString(16).toUpperCase().padStart(digits, '0')
  return `${hex(new Uint32Array(Uint8Array.from(bytes).buffer)[0] ?? 0, 8)}:${hex(port, 4)}`
}

/**
 * Null when it can't be read right now, as when somebody has used up all open files. The system gives it in many small
 * pieces, so reading it at once takes a tenth of the time.
 */
function readTable(file: string): string | null {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    return ['ENOENT', 'EACCES', 'EPERM'].includes(code) ? '' : null
  }
}
