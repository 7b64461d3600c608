/**
 * Describes the Tavrine Live connection and its state: on, off, paused while offline, or still
 * being checked. Keys ending in _local are alternative wordings of the same text for use without a
 * hosted backend, so a change to one usually concerns its twin.
 */
export const live = {
  title: 'Tavrine Live',
  desc: 'Let your own AI assistant follow your meetings as they happen and coach you. Turn it on in your Tavrine settings on the web, then connect your assistant once.',
  desc_local:
    'Connecting your own AI assistant needs a backend. Until you have one, turn this off in the settings page that opens in your browser.',
  on: 'Tavrine Live: On',
  off: 'Tavrine Live: Off',
  paused: 'Tavrine Live: Paused (offline)',
  checking: 'Checking…',
  guide: 'How to connect your assistant',
  openSettings: 'Open settings on the web',
  openSettings_local: 'Open settings in the browser',
}
