/**
 * Exports an empty object; no English text is defined under this name.
 */
export const e2ee = {}
