/*
 * Drives DeepLinks with stub services that write their calls, in order, into one shared list, and
 * compares that list with the expected one. The cases cover each kind of link, links that come
 * before start, and a failed sign-in. The console is silenced, and its log calls are searched for
 * secrets.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { type DeepLinkServices, DeepLinks } from './deep-links.ts'

const ID = 'dl_0123456789abcdef'
let done: unknown[]
/**
 * The stub reads this at call time, so a test may set it at any point before the link is handled.
 */
let signedIn: boolean
const log = vi.spyOn(console, 'log').mockImplementation(() => {})
vi.spyOn(console, 'error').mockImplementation(() => {})

beforeEach(() => {
  done = []
  signedIn = false
  // Otherwise the log check would also search what earlier cases printed.
  log.mockClear()
})

/**
 * oauthResult may throw; the async stub turns that into a rejected promise.
 */
function links(oauthResult: () => boolean = () => true): DeepLinks {
  // A call without an argument is noted as its bare name, otherwise as a pair. Null counts as an
  // argument, hence ['download', null] for a link without dl.
  const note = (name: string, answer?: unknown) => (argument?: unknown) => {
    done.push(argument === undefined ? name : [name, argument])
    return answer
  }
  return new DeepLinks({
    scheme: 'tavrine',
    auth: { isConfigured: () => true, getState: () => ({ signedIn }) },
    oauth: { provider: 'apple', completeGoogleOAuth: async () => oauthResult() },
    handoff: {
      startBrowserHandoff: note('browser'),
      completeBrowserHandoff: async (link: string) => link.includes('state=right'),
    },
    // Being unlocked is why a completed handoff pulls twice.
    isUnlocked: () => true,
    pullAll: note('pull', Promise.resolve()),
    showMainWindow: note('window'),
    sendToMainWindow: (channel: string, payload: unknown) => done.push([channel, payload]),
    uiLanguage: () => 'ja',
    funnel: {
      signInStarted: note('started'),
      signInFailed: (...failure: unknown[]) => done.push(failure),
      adoptHandoffDownloadId: note('download'),
    },
  } as unknown as DeepLinkServices)
}

test.each<[string, boolean, unknown[]]>([
  ['tavrine://open', false, ['window', ['download', null]]],
  [`tavrine://open?login=1&dl=${ID}`, true, ['window', ['download', ID]]],
  [
    'tavrine://open?login=1',
    false,
    ['window', ['download', null], ['started', 'browser'], ['browser', { lang: 'ja' }]],
  ],
  ['tavrine://auth-handoff?code=secret&state=right', false, ['window', 'pull', 'pull']],
  ['tavrine://auth-handoff?code=secret&state=wrong', false, []],
  ['tavrine://auth-callback#access_token=secret', false, ['window']],
  ['tavrine://settings', false, []],
  ['https://open?login=1', false, []],
])('%s, signed in: %s', async (link, isSignedIn, expected) => {
  signedIn = isSignedIn
  const deepLinks = links()
  // Without this start the link would only be stored and the list would stay empty.
  await deepLinks.start([])
  await deepLinks.handleDeepLink(link)
  expect(done).toEqual(expected)
  expect(JSON.stringify(log.mock.calls)).not.toMatch(/secret|login=1/)
})

test('of the links before the window only the last is handled, and it beats an argument', async () => {
  const deepLinks = links()
  await deepLinks.handleDeepLink('tavrine://auth-callback#x')
  await deepLinks.handleDeepLink('tavrine://open')
  // An unknown kind is dropped before it can be stored, so the open link stays the pending one.
  await deepLinks.handleDeepLink('tavrine://unknown')
  expect(done).toEqual([])
  await deepLinks.start(['--background', 'tavrine://auth-handoff?code=1&state=right'])
  expect(done).toEqual(['window', ['download', null]])
  done = []
  // A new instance has nothing pending, so it takes the argument that begins with the scheme and
  // passes over '--background'.
  await links().start(['--background', 'tavrine://auth-handoff?code=1&state=right'])
  expect(done).toEqual(['window', 'pull', 'pull'])
})

test('a failed sign-in with Apple does not speak of Google', async () => {
  const deepLinks = links(() => {
    throw new Error('access_denied')
  })
  await deepLinks.start(['tavrine://auth-callback#error=access_denied'])
  // The failure is noted before the window shows, and the provider 'apple' selects the neutral
  // message.
  expect(done).toEqual([
    ['apple', 'access_denied'],
    'window',
    ['error:critical', { source: 'Sign in', message: 'Sign in did not complete.' }],
  ])
})
