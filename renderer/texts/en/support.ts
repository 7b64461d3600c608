/**
 * Exports an empty English table, so its inferred type has no required keys.
 */
export const support = {}
