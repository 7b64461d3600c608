export const needsSpeakers = {}
