/*
 * Turns the table of namespaces into the functions that a page calls. Groups are built
 * recursively, and the kind of each member decides whether its function requests, sends, listens
 * or opens a port. All of them end at the wire passed in, on a channel fixed when the object is
 * built.
 */
import { channelOf, isMember, type Member, type Members } from '../../bridge/contract.ts'
import type { Transport } from './transport.ts'

type Subscriber = (callback: (payload?: unknown) => void) => () => void
type Callable = (...args: unknown[]) => unknown
interface BuiltNamespace {
  [name: string]: Callable | BuiltNamespace
}

type Wire = Pick<Transport, 'request' | 'send' | 'listen'>

/** The page's object for one namespace of the table; a group inside it adds one more segment to the channel. */
export function buildNamespace(namespace: string, members: Members, wire: Wire): BuiltNamespace {
  const built: BuiltNamespace = {}
  for (const [name, entry] of Object.entries(members)) {
    built[name] = isMember(entry)
      ? buildMember(channelOf(namespace, name, entry), entry, wire)
      : buildNamespace(`${namespace}:${name}`, entry, wire)
  }
  // Freezing is shallow, but nested groups come from this same function and are frozen already.
  return Object.freeze(built)
}

function buildMember(channel: string, member: Member, wire: Wire): Callable {
  const shaped = (args: unknown[]): unknown[] => {
    const shape =
      'shape' in member ? (member.shape as ((...args: unknown[]) => unknown[]) | undefined) : undefined
    const wired = shape ? shape(...args) : args
    // an argument left out stays left out, where JSON would make it null
    const given = wired.findLastIndex(arg => arg !== undefined)
    return wired.slice(0, given + 1)
  }
  switch (member.kind) {
    case 'request':
      // Being async, this also turns an error thrown while shaping into a rejection.
      return async (...args) => wire.request(channel, shaped(args))
    case 'ask':
      return (...args) => void wire.request(channel, shaped(args)).catch(() => {})
    case 'send':
      return (...args) => wire.send(channel, shaped(args))
    case 'listener':
      return ((callback: Parameters<Subscriber>[0]) => wire.listen(channel, callback)) as Callable
    case 'signal':
      // The wrapper drops the payload that the wire hands over.
      return ((callback: () => void) => wire.listen(channel, () => callback())) as Callable
    case 'port':
      return () => {
        const { port1, port2 } = new MessageChannel()
        // Assigning `onmessage` also starts the port; with `addEventListener` it would need
        // `start()`.
        port1.onmessage = ({ data }) => wire.send(channel, [data])
        window.postMessage({ type: member.messageType }, '*', [port2])
      }
  }
}
