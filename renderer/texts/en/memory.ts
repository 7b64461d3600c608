/**
 * Exports an object that has no keys and therefore no texts.
 */
export const memory = {}
