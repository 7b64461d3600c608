/** Items that an entity (the first parameter) owes, is owed or is the subject of. */
export const INVOLVING = '(subject_id = ?1 OR owner_id = ?1 OR counterparty_id = ?1)'

/** For a `limit` from a page. */
export function heldBetween(limit: number, most: number): number {
  return Math.min(most, Math.max(1, Math.floor(limit) || 1))
}
