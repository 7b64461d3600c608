import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { createBackendClient } from '../../main/accounts/hosted-tables.ts'
import { jsonFilesWritten } from '../../main/basics/atomic-file.ts'
import { type CompanyClientDeps, createCompanyClient } from '../../main/company/client.ts'
import { PendingVisibilityFile } from '../../main/company/pending-visibility.ts'
import { backendWith } from './backend.ts'

export const MEETING = '11111111-1111-4111-8111-111111111111'
export const MEMBER = { enterprise: true, userId: 'ann', role: 'member', org: { name: 'Acme' } }

/**
 * A missing `error` is left out of the JSON, and a field in `more` wins over `error`.
 */
export const refused = (status: number, error?: string, more = {}) =>
  Response.json({ error, ...more }, { status })

/** Moves the clock, but no timer. */
export const passTime = (ms: number) => void vi.setSystemTime(Date.now() + ms)

type Answer = (request: string, init: RequestInit) => unknown

/** A backend that gives `answer`'s value, and a member's identity where that says nothing. */
export function testBackend(answer: Answer = () => undefined, overrides: Partial<CompanyClientDeps> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-company-'))
  const backend = {
    folder,
    answer,
    sent: [] as string[],
    pushed: [] as unknown[],
    opened: [] as string[],
    signIn,
  }
  const request: typeof fetch = async (url, init = {}) => {
    // Only a signal that is already aborted counts here: such a request fails before it reaches
    // `sent`.
    init.signal?.throwIfAborted()
    const { pathname, search } = new URL(String(url))
    const line =
      `${init.method} ${pathname.replace('/api/enterprise', '')}${search} ${init.body ?? ''}`.trim()
    backend.sent.push(line)
    const usual = line === 'GET /me' ? MEMBER : pathname.includes('/rest/') ? [] : {}
    // `answer` is read from `backend` at each request, so a test can replace it midway. Null
    // counts as saying nothing, just as undefined does.
    const value = (await backend.answer(line, init)) ?? usual
    return value instanceof Response ? value : Response.json(value)
  }
  const auth = {
    accessToken: async () => 'token',
    session: null,
    updatePassword: async () => {},
    tokenRefused: () => {},
  }
  // The folder goes last, so that no write still under way finds it missing.
  onTestFinished(async () => {
    vi.useRealTimers()
    await jsonFilesWritten()
    rmSync(folder, { recursive: true, force: true })
  })

  /** As after a start: it knows only what is on disk. */
  function signIn(userId = 'ann') {
    // Each sign-in has its own controller: `signOut` ends the work of this client and leaves the
    // others running.
    const account = new AbortController()
    const pending = new PendingVisibilityFile(folder)
    const deps: CompanyClientDeps = {
      webBase: 'https://web.test/',
      backend: backendWith('https://web.test/', request),
      tables: () =>
        createBackendClient({ url: 'https://tables.test', publicKey: 'key', fetch: request }, auth),
      pending,
      isUploaded: async () => true,
      meetingChat: {
        cancellable: (_, work) => work(account.signal),
        askStream: async () => '',
        cancel: () => {},
      },
      listMeetings: async () => [],
      letterLanguage: () => 'en',
      chooseCsvPath: async name => join(folder, name),
      openOutside: address => backend.opened.push(address),
      push: (_, ...[payload]) => backend.pushed.push(payload),
      ...overrides,
    }
    const client = createCompanyClient(deps, { userId, email: null, signal: account.signal })
    return { ...client, ...client.operations, signOut: () => account.abort() }
  }
  return backend
}
