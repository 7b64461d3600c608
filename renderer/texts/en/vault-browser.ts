export const vaultBrowser = {}
