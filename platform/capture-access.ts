/**
 * Whether the application may hear and see. The browser behind the windows asks the system itself when a page
 * first records, so there is nothing to refuse beforehand.
 */
export const captureAccess = {
  status: (_what: 'microphone' | 'screen') => 'granted',
}
