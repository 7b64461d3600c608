export const listItem = {}
