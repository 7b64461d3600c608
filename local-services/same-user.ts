import { readFile } from 'node:fs/promises'
import type { Socket } from 'node:net'

const READS = 3
/** What the system puts before the address of an IPv6 socket that speaks IPv4. */
const IPV4_IN_IPV6 = '0000000000000000FFFF0000'

/** A sandbox may hide its sockets. Once one was listed, a missing one is a reason to refuse. */
let hidesSockets = true

/**
 * Whether the program at the other end of a loopback connection runs as this user. Only Linux lists who owns a
 * socket; elsewhere everybody passes.
 */
export async function isSameUser(socket: Socket): Promise<boolean> {
  if (process.platform !== 'linux') return true
  const here = endpoint(socket.localAddress, socket.localPort)
  const there = endpoint(socket.remoteAddress, socket.remotePort)
  // a peer that has hung up already has no address
  if (!here || !there) return false
  // the system lists in pieces, and may skip a socket when others end meanwhile
  for (let i = 0; i < READS; i++) {
    for (const table of ['/proc/net/tcp', '/proc/net/tcp6']) {
      const sockets = await listSockets(table)
      if (!sockets) return false
      const peer = sockets.find(({ from, to }) => from === there && to === here)
      if (peer) return peer.uid === process.geteuid?.()
      if (sockets.some(({ from }) => from === here)) hidesSockets = false
    }
    if (hidesSockets) return true
  }
  return false
}

/** An address and port as the system lists them: the bytes of IPv4 in the order of this machine, in hex. */
function endpoint(address: string | undefined, port: number | undefined): string | null {
  if (!address || port === undefined) return null
  const bytes = address.replace('::ffff:', '').split('.').map(Number)
  const hex = (value: number, digits: number) => value.toString(16).toUpperCase().padStart(digits, '0')
  return `${hex(new Uint32Array(Uint8Array.from(bytes).buffer)[0] ?? 0, 8)}:${hex(port, 4)}`
}

/** Null when they can't be read right now, as when somebody has used up all open files. */
async function listSockets(table: string): Promise<Array<{ from: string; to: string; uid: number }> | null> {
  try {
    const lines = (await readFile(table, 'utf8')).split('\n')
    return lines.flatMap(line => {
      const [, from = '', to = '', , , , , uid, , inode] = line.trim().split(/\s+/)
      // a socket that its program has closed is listed as root's, without a number of its own
      if (inode === '0') return []
      return [{ from: from.replace(IPV4_IN_IPV6, ''), to: to.replace(IPV4_IN_IPV6, ''), uid: Number(uid) }]
    })
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    return ['ENOENT', 'EACCES', 'EPERM'].includes(code) ? [] : null
  }
}
