/**
 * Exports an empty object, which contributes no English texts.
 */
export const graph = {}
