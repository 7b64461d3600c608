/**
 * Exports an object without keys, so reading a text from it gives undefined.
 */
export const dictation = {}
