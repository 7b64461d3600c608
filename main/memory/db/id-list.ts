/** For `IN ${ID_LIST}` with `idList(ids)` as its parameter: one prepared statement serves lists of any length. */
export const ID_LIST = '(SELECT value FROM json_each(?))'

export const idList = (ids: Iterable<string | number>) => JSON.stringify([...ids])
