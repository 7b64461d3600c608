/**
 * Exports an empty object and defines no English texts in it.
 */
export const minutes = {}
