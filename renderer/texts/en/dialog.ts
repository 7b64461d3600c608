export const dialog = {
  closeLabel: 'Close dialog',
  escapeHint: 'Press Escape to close.',
}
