export const liveText = {}
