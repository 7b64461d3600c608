export const mention = {}
