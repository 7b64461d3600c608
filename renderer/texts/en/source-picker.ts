/**
 * Keeps an empty English table, whose inferred type demands no keys from a translation.
 */
export const sourcePicker = {}
