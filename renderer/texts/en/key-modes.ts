export const keyModes = {}
