export const failures = {
  summary: 'Could not generate the summary.',
  summaryAfterRename: 'Could not update the summary after the rename.',
  shareLink: 'Could not create the share link.',
  correction: 'Could not save the correction.',
  translate: 'Could not translate this transcript.',
  importShared: 'Could not import this meeting.',
  audioUnsupported: 'Your browser does not support audio playback.',
  videoUnsupported: 'Your browser does not support video playback.',
}
