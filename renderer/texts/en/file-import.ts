/**
 * Exports an object with no entries, so there is no wording to fill in.
 */
export const fileImport = {}
