/**
 * Exports an empty object, so it adds no English texts.
 */
export const command = {}
