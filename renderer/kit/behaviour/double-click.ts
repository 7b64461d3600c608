/**
 * The second half of a double click comes sooner. Shorter than the system's limit: whoever clears a list row by row
 * presses the same place again within that.
 */
export const DOUBLE_CLICK_MS = 300
