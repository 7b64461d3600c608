/**
 * Exports an object without keys, so it yields no text.
 */
export const person = {}
