/**
 * Exports an empty object, with no slots or sentences to maintain.
 */
export const notes = {}
