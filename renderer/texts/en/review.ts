/**
 * Words the page of a saved meeting: sharing, notes, re-processing, speaker detection, transcript
 * correction, summary and recordings. Some texts are assembled. matchOne or matchMany joins a
 * number to fill {count}, so 3 gives “Replaced 3 matches in the transcript.” One of five
 * ultraStage texts fills {stage}, as in “step 2 of 5: profiling voices”, hence their lower case.
 * The \n in ultraRosterPlaceholder are real line breaks and match the label’s “one per line”.
 * Failure texts that call the transcript unchanged are true only if nothing was saved. Limits such
 * as 8 hours are fixed words and do not follow a changed setting.
 */
export const review = {
  renameMeeting: 'Rename meeting',
  meetingTitle: 'Meeting title',

  share: 'Share',
  shareTooltip: 'Create a public link anyone can view, watch, and chat with',
  shareTitle: 'Share this meeting',
  shareDesc:
    'Anyone with the link can read the summary and the transcript and chat with it. Choose what else to include.',
  shareDesc_local:
    'The link opens only on this computer and shows the summary and the transcript. Choose what else to include.',
  includeAudio: 'Include audio recording',
  includeVideo: 'Include screen video',
  videoNote: 'Viewers watch the screen video with the audio in sync.',
  setPassword: 'Protect with a password',
  passwordPlaceholder: 'Password',
  passwordConfirmPlaceholder: 'Confirm password',
  passwordNote: 'Viewers must enter this to open the link. Keep it safe. It cannot be recovered.',
  passwordKeptNote: 'This link has a password. Leave the fields empty to keep it.',
  expiresIn: 'Link expires',
  expiryNever: 'Never',
  expiry1d: 'In 1 day',
  expiry1w: 'In 1 week',
  expiry1m: 'In 1 month',
  sharePasswordEmpty: 'Enter a password, or uncheck the password option.',
  sharePasswordMismatch: 'The passwords do not match.',
  shareExpired: 'This link has expired. Choose a new expiry.',
  copyLink: 'Copy link',
  linkCopied: 'Link copied!',
  otherLink:
    'This meeting already has another link, perhaps made on another device. If you replace it, it stops working for everyone who has it, and its password and expiry end.',
  replaceLink: 'Replace link',
  removeLink: 'Remove link',
  removeLinkNote: 'The link stops working for everyone who has it.',
  uploadingVideo: 'Uploading video in the background…',
  uploadingAudio: 'Uploading audio in the background…',
  savingShare: 'Saving…',
  linkWorksVideo: 'Link works now. The video appears once it finishes uploading.',
  linkWorksAudio: 'Link works now. The audio appears once it finishes uploading.',

  tabNotes: 'Notes',
  tabTranscript: 'Transcript',
  tabSummary: 'Summary',
  tabRecordings: 'Recordings',

  notesEmpty: 'No notes for this meeting yet.',
  generateNotes: 'Generate notes',
  generatingNotes: 'Writing notes from the transcript…',
  notesFailed: 'Notes could not be generated.',
  notesFromTranscript: 'Written from the saved transcript.',
  notesUnfinished: 'Written during the meeting. What came after is still missing.',

  improvingSpeakers: 'Improving speaker detection… separating speakers from the recording.',
  reprocess: 'Re-process',
  reprocessTooltip: 'Re-transcribe from the audio to fix word spacing and re-detect speakers',
  reprocessing: 'Re-processing the transcript from the audio… fixing word spacing and speakers.',
  replaceCorrectedTitle: 'Replace your corrections?',
  replaceCorrected:
    'You have corrected lines of this transcript, and the new transcript replaces them. A copy of the present one stays in the meeting’s folder.',
  useAnyway: 'Use it anyway',
  keepPresent: 'Keep the present one',
  reprocessDone: 'Transcript re-processed from the audio. Give the speaker names a quick check.',
  reprocessDoneUncertain:
    "Transcript re-processed, but a renamed speaker couldn't be confidently matched by voice, so it was left unnamed rather than guessed. Please re-check and rename.",
  reprocessFailed:
    'Could not re-process. Either no speech was recognised in the recording, or the speech service could not be reached.',
  reprocessTooLong:
    'This meeting is too long to re-process online (roughly 18-19 minutes max). The original transcript is unchanged.',
  audioUnreadable:
    'This recording could not be read: its format is not supported here, or the file is damaged. The transcript is unchanged.',
  audioTooLong:
    'This recording is longer than 8 hours and cannot be processed at once. The transcript is unchanged.',
  audioTooShort: 'This recording is shorter than a second, so nobody can be heard in it.',
  reprocessNoAudio: 'No audio is available for this meeting, so it cannot be re-processed.',

  ultra: 'Ultra speaker detection',
  ultraTooltip:
    'The most accurate speaker detection: several transcription engines, then an AI pass that names each speaker',
  ultraTitle: 'Ultra speaker detection',
  ultraDesc:
    'Runs the recording through several transcription engines at once, then an AI pass works out who is speaking, using self-introductions and the attendee list below. Best for meetings with 3+ speakers.',
  ultraRosterLabel: "Who's in this meeting? (optional, one per line)",
  ultraRosterPlaceholder: 'e.g.\nMaya: product manager, English\nKenji: engineer, Japanese',
  ultraSpeakers: 'How many speakers?',
  ultraRun: 'Run ultra speaker detection',
  ultraCancel: 'Cancel',
  ultraRunning: 'Ultra speaker detection… step {step} of {total}: {stage}',
  ultraStageTranscribe: 'transcribing',
  ultraStageProfile: 'profiling voices',
  ultraStageConsensus: 'cross-checking engines',
  ultraStageAttribute: 'matching speakers to names',
  ultraStageQa: 'final consistency check',
  ultraDone:
    'Ultra speaker detection finished. Speakers were re-detected and named. Give them a quick check.',
  ultraDoneLowConf:
    'Ultra speaker detection finished, but some speakers could not be confidently identified. Please review the labels.',
  ultraFailed: 'Ultra speaker detection could not finish. The transcript was left unchanged.',

  speakersHint: 'Speakers, click a name to rename',
  speakerName: 'Speaker name',
  searchTranscript: 'Search transcript...',

  findReplace: 'Find and replace',
  findReplaceTooltip: 'Correct a word everywhere it appears in this transcript',
  findReplaceHint:
    'Corrects a word across this meeting. Useful when a name was heard the same wrong way every time.',
  find: 'Find',
  replaceWith: 'Replace with',
  findPlaceholder: 'misheard word',
  replacePlaceholder: 'correct word',
  replaceAll: 'Replace all',
  caseSensitive: 'Match case',
  wholeWord: 'Whole word',
  wholeWordUnavailable: 'Whole word applies to Latin script only',
  findEmpty: 'Type a word to find.',
  /** These two follow the number of matches and a space. */
  matchOne: 'match',
  matchMany: 'matches',
  replacedNote: 'Replaced {count} in the transcript.',

  translating: 'Translating the transcript…',
  editOriginal: 'Switch to Original to edit this line',
  editLocked: 'This line can be corrected once the new transcript is here',
  editLine: 'Click to correct this line',
  copyTranscript: 'Copy transcript to clipboard',
  noMatches: 'No matches found.',
  noTranscript: 'No transcript available.',
  noTranscriptYet:
    'No transcript available. If something was said, Re-process writes it down from the recording.',
  noTranscriptYet_local:
    'No transcript available. If something was said, Re-process writes it down from the recording. Without a speech key, only English is written down.',

  aiSummary: 'AI summary',
  aiSummary_local: 'Summary',
  regenerate: 'Regenerate',
  generatingSummary: 'Generating summary...',
  noSummary: 'No summary available yet.',
  generateSummary: 'Generate summary',

  audioRecording: 'Audio Recording',
  screenRecording: 'Screen Recording',
  videoTruncated: 'Incomplete',
  videoTruncatedHint:
    'The screen recording stopped before the meeting ended, so it is shorter than the audio. The transcript and audio are complete.',
  download: 'Download',
  downloadAudio: 'Download audio file',
  downloadVideo: 'Download video file',
  noAudio: 'No audio recording available.',
  noRecordings: 'No recordings available.',

  notFound: 'Meeting not found.',
  play: 'Play',
  playVoiceSample: 'Play a sample of this speaker’s voice',
}
