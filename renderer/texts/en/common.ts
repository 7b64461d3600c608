/**
 * Holds short general-purpose labels without slots; cut, copy and paste sit one level deeper,
 * under edit.
 */
export const common = {
  edit: { cut: 'Cut', copy: 'Copy', paste: 'Paste' },
  loading: 'Loading…',
  add: 'Add',
  cancel: 'Cancel',
  close: 'Close',
  delete: 'Delete',
  back: 'Back',
  settings: 'Settings',
  tagline: 'Every meeting, remembered.',
}
