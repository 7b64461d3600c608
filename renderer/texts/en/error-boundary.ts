export const errorBoundary = {}
