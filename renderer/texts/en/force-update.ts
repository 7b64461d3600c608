export const forceUpdate = {}
