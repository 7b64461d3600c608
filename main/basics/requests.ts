import {
  channelOf,
  type IpcResult,
  isMember,
  type Member,
  type Members,
  type Request,
} from '../../bridge/contract.ts'
import { namespaces } from '../../bridge/namespaces.ts'
import type { FailureCode } from '../../common/failure-codes.ts'
import { messageOf } from '../../common/values.ts'
import type { Messages } from '../../platform/messages.ts'
import type { AppWindow } from '../../platform/window.ts'
import { isMainText, mainText } from '../texts/main-text.ts'
import { logErrorOnce } from './error-log.ts'
import { inBackground, isAbort } from './in-background.ts'

/** A failure whose code the page branches on; it may come without a message for the user. */
export class CodedError extends Error {
  readonly code: string

  constructor(code: string, message = '') {
    super(message)
    this.code = code
  }
}

type Namespaces = typeof namespaces

/** What a service gives for a namespace: a function for each request and one-way message it answers. */
export type Handlers<T> = {
  [Name in keyof T]?: T[Name] extends Request<infer _A, infer _Answer, infer Data, infer Wire>
    ? (...args: Wire) => Data | Promise<Data>
    : T[Name] extends { kind: 'ask'; types?: { args: infer A extends readonly unknown[] } }
      ? (...args: A) => unknown
      : T[Name] extends { kind: 'send'; types?: { wire: infer Wire extends readonly unknown[] } }
        ? (...args: Wire) => void
        : T[Name] extends { kind: 'port' }
          ? (data: unknown) => void
          : T[Name] extends { kind: 'listener' | 'signal' }
            ? never
            : Handlers<T[Name]>
}

export type Handle = <Name extends keyof Namespaces>(
  namespace: Name,
  handlers: Handlers<Namespaces[Name]>,
  /** One-way messages of other windows are dropped. */
  onlyFrom?: Sender,
) => void

type Sender = (window: AppWindow) => boolean

/**
 * Installs a service's functions on the channels of its namespace. A result becomes {success: true, data}, an
 * error {success: false, error}; no handler deals with that itself. What the user isn't told is logged.
 */
export function createHandle(messages: Messages<AppWindow>): Handle {
  return (namespace, handlers, onlyFrom = () => true) =>
    install(messages, namespace, namespaces[namespace], handlers as HandlerTree, onlyFrom)
}

type Callable = (...args: unknown[]) => unknown
interface HandlerTree {
  [name: string]: Callable | HandlerTree | undefined
}

function install(
  messages: Messages<AppWindow>,
  namespace: string,
  members: Members,
  handlers: HandlerTree,
  onlyFrom: Sender,
): void {
  for (const [name, handler] of Object.entries(handlers)) {
    const entry = members[name]
    if (!entry || !handler) throw new Error(`${namespace} has no member ${name}.`)
    if (!isMember(entry)) install(messages, `${namespace}:${name}`, entry, handler as HandlerTree, onlyFrom)
    else installMember(messages, channelOf(namespace, name, entry), entry, handler as Callable, onlyFrom)
  }
}

/** For an argument that only a faulty page gives another type. */
export function textOf(value: unknown): string {
  if (typeof value !== 'string') throw new Error(mainText('errors.invalidRequest'))
  return value
}

function installMember(
  messages: Messages<AppWindow>,
  channel: string,
  member: Member,
  handler: Callable,
  onlyFrom: Sender,
): void {
  if (member.kind === 'send' || member.kind === 'port')
    messages.receive(
      channel,
      (args, from) => onlyFrom(from) && inBackground(channel, 'message failed', () => handler(...args)),
    )
  else if ('plain' in member) messages.handle(channel, args => logged(channel, () => handler(...args)))
  else messages.handle(channel, args => resultOf(() => logged(channel, () => handler(...args))))
}

async function logged(channel: string, work: () => unknown): Promise<unknown> {
  try {
    return await work()
  } catch (error) {
    const isTold = error instanceof CodedError && isForPages(error.message)
    if (!isTold && !isAbort(error)) logErrorOnce(channel, messageOf(error), error)
    throw error
  }
}

async function resultOf(work: () => unknown): Promise<IpcResult<unknown>> {
  try {
    const data = await work()
    return (data === undefined ? { success: true } : { success: true, data }) as IpcResult<unknown>
  } catch (error) {
    const message = messageOf(error)
    const code =
      error instanceof CodedError
        ? error.code
        : (systemFailureCode(error) ?? (isForPages(message) ? null : 'unexpected'))
    return { success: false, ...(code ? { code } : {}), ...(message || !code ? { error: message } : {}) }
  }
}

/** A text for the user, or a word that a page branches on. */
function isForPages(message: string): boolean {
  return /^[\w-]*$/.test(message) || isMainText(message)
}

function systemFailureCode(error: unknown): FailureCode | null {
  // "terminated": the connection was lost in the middle of a reply
  if (error instanceof TypeError && ['fetch failed', 'terminated'].includes(error.message))
    return 'unreachable'
  if (error instanceof DOMException && error.name === 'TimeoutError') return 'unreachable'
  const { code = '' } = (error ?? {}) as NodeJS.ErrnoException
  if (['ENOSPC', 'EDQUOT', 'EFBIG'].includes(code)) return 'disk_full'
  return ['EACCES', 'EPERM', 'EROFS', 'ENOENT', 'ENOTDIR', 'EIO'].includes(code) ? 'folder_refused' : null
}
