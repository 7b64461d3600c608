export const sharedImport = {}
