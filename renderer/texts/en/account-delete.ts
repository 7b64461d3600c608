export const accountDelete = {}
