import { readFile } from 'node:fs/promises'
import type { Socket } from 'node:net'

const ESTABLISHED = '01'

/**
 * Whether the program at the other end of a loopback connection runs as this user. Only Linux lists who owns a
 * socket; elsewhere everybody passes.
 */
export async function isSameUser({ remotePort, localPort }: Socket): Promise<boolean> {
  if (process.platform !== 'linux') return true
  const tables = await Promise.all(
    ['/proc/net/tcp', '/proc/net/tcp6'].map(path => readFile(path, 'utf8').catch(() => '')),
  )
  // the ending also fits an IPv6 socket that speaks IPv4
  const address = (port = 0) => `0100007F:${port.toString(16).toUpperCase().padStart(4, '0')}`
  // not even our own port is listed: a sandbox that hides its sockets
  if (!tables.some(table => table.includes(address(localPort)))) return true
  return tables
    .flatMap(table => table.split('\n'))
    .some(line => {
      const [, from, to, state, , , , uid] = line.trim().split(/\s+/)
      // a socket that its program has closed is listed as root's
      return (
        state === ESTABLISHED &&
        from?.endsWith(address(remotePort)) &&
        to?.endsWith(address(localPort)) &&
        Number(uid) === process.geteuid?.()
      )
    })
}
