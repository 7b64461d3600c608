/**
 * How a page reaches the main process. Each namespace stands in one file of this folder as a table of
 * members; from that table come the page's object, the main process's typed handlers and the test that
 * every request has a handler.
 */

/** The answer of a request. A failure has a message for the user, a code that callers branch on, or both. */
export type IpcResult<T = void> =
  { success: true; data?: T } | { success: false; error?: string; code?: string }

/** What crosses: records, lists, text, numbers, booleans, null and byte or sample arrays; always copied. */
export type Args = readonly unknown[]

interface MemberBase<Kind extends string> {
  readonly kind: Kind
  /** The channel where it isn't the namespace, a colon and the member's own name. */
  readonly channel?: string
}

/** Asks and waits for the answer. `Wire` is what goes on the channel where that differs from the arguments. */
export interface Request<A extends Args, Answer, Data, Wire extends Args = A> extends MemberBase<'request'> {
  readonly shape?: (...args: A) => Wire
  readonly types?: { args: A; answer: Answer; data: Data; wire: Wire }
}
/** Asks, but the page neither gets the answer nor hears of a failure. */
export interface Ask<A extends Args> extends MemberBase<'ask'> {
  readonly types?: { args: A }
}
/** One-way; the order of one window's messages on one channel holds. */
export interface Send<A extends Args, Wire extends Args = A> extends MemberBase<'send'> {
  readonly shape?: (...args: A) => Wire
  readonly types?: { args: A; wire: Wire }
}
export interface Listener<Payload> extends MemberBase<'listener'> {
  readonly types?: { payload: Payload }
}
/** A listener whose callback gets no argument. */
export interface Signal extends MemberBase<'signal'> {}
/** Hands one end of a new message channel to the main process and the other to the page's own window. */
export interface Port extends MemberBase<'port'> {
  readonly messageType: string
}

// biome-ignore lint/suspicious/noExplicitAny: a table holds members of every signature
export type Member = Request<any, any, any, any> | Ask<any> | Send<any, any> | Listener<any> | Signal | Port
export interface Members {
  readonly [name: string]: Member | Members
}

/** A request that answers an `IpcResult` of `Data`. */
export function request<A extends Args = [], Data = void, Wire extends Args = A>(
  channel?: string,
  shape?: (...args: A) => Wire,
): Request<A, IpcResult<Data>, Data, Wire> {
  return { kind: 'request', channel, shape }
}
/** A request whose answer is the handler's value as it stands. */
export function plainRequest<A extends Args = [], Answer = void, Wire extends Args = A>(
  channel?: string,
  shape?: (...args: A) => Wire,
): Request<A, Answer, Answer, Wire> & { plain: true } {
  return { kind: 'request', channel, shape, plain: true }
}
export function ask<A extends Args = []>(channel?: string): Ask<A> {
  return { kind: 'ask', channel }
}
export function send<A extends Args = [], Wire extends Args = A>(
  channel?: string,
  shape?: (...args: A) => Wire,
): Send<A, Wire> {
  return { kind: 'send', channel, shape }
}
export function listener<Payload>(channel?: string): Listener<Payload> {
  return { kind: 'listener', channel }
}
export function signal(channel?: string): Signal {
  return { kind: 'signal', channel }
}
export function port(channel: string, messageType: string): Port {
  return { kind: 'port', channel, messageType }
}

/** "onRemovedElsewhere" hears "removedElsewhere"; every other member's channel ends in its own name. */
export function channelOf(namespace: string, name: string, member: Member): string {
  if (member.channel) return member.channel
  const hears = member.kind === 'listener' || member.kind === 'signal'
  const verb = hears ? name.charAt(2).toLowerCase() + name.slice(3) : name
  return `${namespace}:${verb}`
}

export function isMember(entry: Member | Members): entry is Member {
  return typeof entry.kind === 'string'
}

/** What a page sees of a table of members. */
export type PageSide<T> = {
  readonly [Name in keyof T]: T[Name] extends Request<infer A, infer Answer, infer _D, infer _W>
    ? (...args: A) => Promise<Answer>
    : T[Name] extends { kind: 'ask' | 'send'; types?: { args: infer A extends Args } }
      ? (...args: A) => void
      : T[Name] extends Listener<infer Payload>
        ? (callback: (payload: Payload) => void) => () => void
        : T[Name] extends Signal
          ? (callback: () => void) => () => void
          : T[Name] extends Port
            ? () => void
            : PageSide<T[Name]>
}

/** The three ways pages hold bytes; all cross as one byte array without being copied first. */
export type ByteSource = ArrayBuffer | ArrayBufferView

export function asBytes(source: ByteSource): Uint8Array {
  return ArrayBuffer.isView(source)
    ? new Uint8Array(source.buffer, source.byteOffset, source.byteLength)
    : new Uint8Array(source)
}
