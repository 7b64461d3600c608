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
      const owner = ownerOfPort(remotePort)
      if (owner === null || owner === ROOT || owner === process.geteuid?.()) return
      const reason = `port ${remotePort} belongs to another user of this computer: nothing is sent to it`
      console.error(`[${PRODUCT_NAME}] ${reason}`)
      socket.destroy(new Error(reason))
    })
  })
}

/** Null when the system doesn't say, as in a sandbox. */
function ownerOfPort(port: number): number | null {
  const end = `:${port.toString(16).toUpperCase().padStart(4, '0')}`
  for (const file of ['/proc/net/tcp', '/proc/net/tcp6']) {
    const lines = readTable(file).split('\n')
    for (const line of lines) {
      const [, local = '', , state, , , , uid] = line.trim().split(/\s+/)
      if (state === LISTENING && local.endsWith(end)) return Number(uid)
    }
  }
  return null
}

function readTable(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
