/**
 * Holds one fixed text for closing a dialog, with no slot to fill.
 */
export const dialog = {
  closeLabel: 'Close dialog',
}
