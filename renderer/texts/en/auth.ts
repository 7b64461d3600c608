/**
 * An empty group: no text can be found under it.
 */
export const auth = {}
