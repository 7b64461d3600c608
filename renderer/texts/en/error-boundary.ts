/**
 * Tells the user that a recording outlives the interface error, and that reloading brings the
 * window back.
 */
export const errorBoundary = {
  title: 'Restoring the app…',
  body: 'The interface hit an error, but any recording in progress is still running and safe on disk.',
  hint: 'Reload to restore the window.',
  reload: 'Reload',
}
