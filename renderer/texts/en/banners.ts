/**
 * The English texts for banners about missing speaker names and app updates. One meeting has a
 * text of its own, and neither count ends in a full stop, because `obsidianClick` begins with it.
 */
export const banners = {
  obsidianNeeds: '{n} meetings need speaker names',
  obsidianNeedsOne: '1 meeting needs speaker names',
  /** Follows either of the two above directly. */
  obsidianClick: '. Click to review and rename.',
  updateError: 'Update error: {error}',
  updateAvailable: 'Version {version} is available.',
  downloading: 'Downloading update ({percent}%)…',
  updateReady: 'Update {version} is ready.',
  updateReadyRestart: 'Update ready. Restart Tavrine to apply it.',
  download: 'Download',
  restartInstall: 'Restart & install',
  dismiss: 'Dismiss',
}
