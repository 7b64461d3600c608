export const failures = {
  load: 'Could not load this.',
  save: 'Could not save the change.',
  retry: 'Try again',
  summary: 'Could not generate the summary.',
  summaryAfterRename: 'Could not update the summary after the rename.',
  shareLink: 'Could not create the share link.',
  newTranscript: 'The new transcript was not saved.',
  forgetVoice: 'Could not forget this voice.',
  correction: 'Could not save the correction.',
  /** Follows the sentence above. */
  speakersWorse:
    'There was no improvement found: a speaker would lose the last line, or one would get far more of the talk than before. To move all lines of a speaker, change the speaker’s name.',
  modelKeyRefused:
    'The language model service refused your key. Check it in Settings under “Your own API keys”.',
  modelNoCredit: 'The account at the language model service has no credit left.',
  modelUnknown: "The language model service doesn't know the model that was asked for.",
  modelNeeded: 'This needs a real language model. Enter a key in Settings under “Your own API keys”.',
  diskFull: 'The disk is full.',
  folderRefused: 'The folder can’t be written to.',
  deleteMeeting: 'Could not delete this meeting.',
  download: 'Could not save a copy of the recording.',
  translate: 'Could not translate this transcript.',
  importShared: 'Could not import this meeting.',
  audioUnsupported: 'Your browser does not support audio playback.',
  videoUnsupported: 'Your browser does not support video playback.',
}
