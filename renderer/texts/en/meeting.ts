/**
 * Exports an empty object, so no English wording comes from here.
 */
export const meeting = {}
