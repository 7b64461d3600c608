import { subscribe } from 'node:diagnostics_channel'
import { readFileSync } from 'node:fs'
import type { Socket } from 'node:net'
import { PRODUCT_NAME } from '../../common/product.ts'

const LISTENING = '0A'
const ROOT = 0
const isLoopback = (host: string) => /^(localhost|127\.[\d.]+|\[?::1\]?)$/.test(host)

/**
 * While a backend on this computer is down, any of its users can take the port, and would get whatever is sent there.
 * So each connection to it is closed unless the port is this user's or the system's. Only Linux tells whose it is.
 */
export function guardLocalPorts(addresses: Array<string | undefined>): void {
  const urls = addresses.flatMap(address => (address ? new URL(address) : []))
  const ports = new Set(urls.filter(url => isLoopback(url.hostname)).map(({ port }) => Number(port)))
  if (ports.size === 0 || process.platform !== 'linux') return
  subscribe('net.client.socket', message => {
    const { socket } = message as { socket: Socket }
    // before anybody else hears of the connection, and writes to it
    socket.once('connect', () => {
      const { remoteAddress = '', remotePort = 0 } = socket
      if (!ports.has(remotePort) || !isLoopback(remoteAddress.replace('::ffff:', ''))) return
      const owners = ownersOfPort(remotePort, remoteAddress === '::1')
      if (owners.every(owner => owner === ROOT || owner === process.geteuid?.())) return
      const reason = `port ${remotePort} belongs to another user of this computer: nothing is sent to it`
      console.error(`[${PRODUCT_NAME}] ${reason}`)
      socket.destroy(new Error(reason))
    })
  })
}

/** Who listens there: the same port of IPv4 and of IPv6 may be two users'. None when the system doesn't say. */
function ownersOfPort(port: number, isIPv6: boolean): number[] {
  const end = `:${port.toString(16).toUpperCase().padStart(4, '0')}`
  const ownersIn = (file: string) =>
    readTable(file)
      .split('\n')
      .map(line => line.trim().split(/\s+/))
      .filter(([, local = '', , state]) => state === LISTENING && local.endsWith(end))
      .map(([, , , , , , , uid]) => Number(uid))
  const owners = isIPv6 ? [] : ownersIn('/proc/net/tcp')
  // a program that listens on IPv6 alone may answer on both
  return owners.length > 0 ? owners : ownersIn('/proc/net/tcp6')
}

function readTable(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
