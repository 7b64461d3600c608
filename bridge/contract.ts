/**
 * How a page reaches the main process. Each namespace stands in one file of this folder as a table of
 * members; from that table come the page's object, the main process's typed handlers and the test that
 * every request has a handler.
 */

/** The answer of a request. A failure has a message for the user, a code that callers branch on, or both. */
export type IpcResult<T = void> =
  { success: true; data: T } | { success: false; error?: string; code?: string }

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
export interface Listener<Payload, Channel extends string = never> extends MemberBase<'listener'> {
  readonly types?: { payload: Payload; channel: Channel }
}
/** A listener whose callback gets no argument. */
export interface Signal<Channel extends string = never> extends MemberBase<'signal'> {
  readonly types?: { channel: Channel }
}
/** Gives the page's own window a port; what is posted there goes to the main process. */
export interface Port extends MemberBase<'port'> {
  readonly messageType: string
}

// biome-ignore-start lint/suspicious/noExplicitAny: a table holds members of every signature
export type Member =
  Request<any, any, any, any> | Ask<any> | Send<any, any> | Listener<any, string> | Signal<string> | Port
// biome-ignore-end lint/suspicious/noExplicitAny: as above
export interface Members {
  readonly [name: string]: Member | Members
}

/** A request that returns an `IpcResult` of `Data`. */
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
/** A channel of its own is named in the type too, `listener<Payload, 'a:b', 'a:b'>('a:b')`, so that pushes are checked. */
export function listener<Payload, Channel extends string = never>(
  channel?: Channel,
): Listener<Payload, NoInfer<Channel>> {
  return { kind: 'listener', channel }
}
export function signal<Channel extends string = never>(channel?: Channel): Signal<NoInfer<Channel>> {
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
      : T[Name] extends Listener<infer Payload, string>
        ? (callback: (payload: Payload) => void) => () => void
        : T[Name] extends Signal<string>
          ? (callback: () => void) => () => void
          : T[Name] extends Port
            ? () => void
            : PageSide<T[Name]>
}

/** `channelOf` for types: every channel that pages listen on, with the arguments of a push on it. */
export type PushChannels<Namespaces> = {
  [Entry in {
    [Name in keyof Namespaces & string]: NamespacePushes<Namespaces[Name], Name>
  }[keyof Namespaces & string] &
    PushEntry as Entry['channel']]: Entry['args']
}

type PushEntry = { channel: string; args: unknown }

/** A namespace holds members and groups of members; nothing is nested deeper. */
type NamespacePushes<T, Namespace extends string> =
  | GroupPushes<T, `${Namespace}:`>
  | {
      [Name in keyof T & string]: T[Name] extends { kind: string }
        ? never
        : GroupPushes<T[Name], `${Namespace}:${Name}:`>
    }[keyof T & string]

type GroupPushes<T, Prefix extends string> = {
  [Name in keyof T & string]: T[Name] extends Listener<infer Payload, infer Own>
    ? { channel: PushChannel<Own, Prefix, Name>; args: [payload: Payload] }
    : T[Name] extends Signal<infer Own>
      ? { channel: PushChannel<Own, Prefix, Name>; args: [] }
      : never
}[keyof T & string]

type PushChannel<Own, Prefix extends string, Name> = [Own] extends [never]
  ? Name extends `on${infer Event}`
    ? `${Prefix}${Uncapitalize<Event>}`
    : never
  : Own

/** The three ways pages hold bytes; all cross as one byte array without being copied first. */
export type ByteSource = ArrayBuffer | ArrayBufferView

export function asBytes(source: ByteSource): Uint8Array {
  return ArrayBuffer.isView(source)
    ? new Uint8Array(source.buffer, source.byteOffset, source.byteLength)
    : new Uint8Array(source)
}
