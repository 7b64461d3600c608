export const whatsNew = {}
