import { BackendApi } from '../../main/accounts/backend-api.ts'

/** The application's own way to the backend; without a token nobody is signed in. */
export function backendWith(
  webBase = '',
  request?: typeof fetch,
  token = (): string | null => 'token',
): BackendApi {
  const auth = { liveAccessToken: async () => token(), isConfigured: () => true }
  const device = { buildDeviceHeaders: async () => ({}) }
  return new BackendApi(auth as never, device as never, { webBase } as never, {} as never, request)
}
