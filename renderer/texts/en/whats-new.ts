export const whatsNew = {
  title: "What's new",
  /** A space and the version follow. */
  subtitle: 'Updated to version',
  added: 'New',
  improved: 'Improved',
  gotIt: 'Got it',
}
