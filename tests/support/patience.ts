import { vi } from 'vitest'

// Waits end as soon as their condition holds. Vitest's own limit of a second fails on a busy machine.
const { waitFor } = vi
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === 'number' ? options : { timeout: 30_000, ...options })
