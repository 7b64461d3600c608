/**
 * English pattern that puts a source before its message, separated by a colon.
 */
export const toast = {
  withSource: '{source}: {message}',
}
