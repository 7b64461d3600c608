/**
 * Exports an object with no texts, only the name itself.
 */
export const notesFeature = {}
