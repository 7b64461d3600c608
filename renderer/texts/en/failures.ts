/**
 * Says in English what failed and, where it helps, why and what to do next. Some texts are whole
 * messages, others are reasons meant to stand after one: speakersWorse, roughTranscript and
 * correctedMeanwhile continue newTranscript, and their “it” means the new transcript, so shown
 * alone they would lose their subject. For example, “The new transcript was not saved.” is
 * followed by “Lines were corrected while it was being made, and it would replace them.” The texts
 * that ask for a key quote the Settings heading “Your own API keys”, so they must be reworded if
 * that heading changes.
 */
export const failures = {
  load: 'Could not load this.',
  save: 'Could not save the change.',
  retry: 'Try again',
  summary: 'Could not generate the summary.',
  summaryAfterRename: 'Could not update the summary after the rename.',
  shareLink: 'Could not create the share link.',
  removeLink: 'The link could not be removed and still works. Try again.',
  newTranscript: 'The new transcript was not saved.',
  forgetVoice: 'Could not forget this voice.',
  correction: 'Could not save the correction.',
  /** Follows the sentence above. */
  speakersWorse:
    'There was no improvement found: it tells fewer speakers apart than the present one, or gives one of them far more of the talk.',
  /** Follows the same sentence. */
  roughTranscript:
    'Without a speech key, the recogniser on this computer wrote it, which makes more mistakes. Enter a key in Settings under “Your own API keys” for a better one.',
  /** Follows the same sentence. */
  correctedMeanwhile: 'Lines were corrected while it was being made, and it would replace them.',
  modelIncomplete: 'The language model service gave no complete answer. Try again in a moment.',
  modelRefused: 'The language model service refused the request.',
  modelLimit: 'This account has used up its share of the language model for now.',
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
  audioUnsupported:
    'This recording can’t be played here: its format is not supported, or the file is damaged. Another program may play a downloaded copy.',
  videoUnsupported: 'Your browser does not support video playback.',
}
