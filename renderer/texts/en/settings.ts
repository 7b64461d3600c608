/**
 * Holds no English settings text, so its inferred type requires no keys.
 */
export const settings = {}
