/**
 * Exports an object without any texts of its own.
 */
export const home = {}
