export const live = {
  title: 'Tavrine Live',
  desc: 'Let your own AI assistant follow your meetings as they happen and coach you. Turn it on in your Tavrine settings on the web, then connect your assistant once.',
  desc_local:
    'Let your own AI assistant follow your meetings as they happen and coach you. Turn it on in the settings page that opens in your browser, then connect your assistant once.',
  on: 'Tavrine Live: On',
  off: 'Tavrine Live: Off',
  paused: 'Tavrine Live: Paused (offline)',
  checking: 'Checking…',
  guide: 'How to connect your assistant',
  openSettings: 'Open settings on the web',
  openSettings_local: 'Open settings in the browser',
}
