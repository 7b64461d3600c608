import type { vaultBrowser as English } from '../en/vault-browser.ts'

export const vaultBrowser: typeof English = {}
