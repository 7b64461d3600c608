/**
 * The English texts for adding a contact by typing, pasting or speaking: the form, a preview of
 * what will happen, the results, and the steps and failures of voice input. {name} and {count} are
 * filled in later, so a changed wording must keep them exactly as they are spelled.
 */
export const add = {
  title: 'Add a contact',
  description: 'Enter a name or details, or use your voice.',
  inputLabel: 'Name or details',
  placeholder: 'Enter a name, paste details, or speak',
  submit: 'Add',
  adding: 'Adding…',
  addDetails: 'Add details',
  addAnother: 'Add another',

  previewLabel: 'Preview',
  previewEmpty: 'Enter something to see what will happen.',
  previewPerson: 'Create person “{name}”',
  previewDetails: 'Find people and facts in these details',

  hiddenPerson: 'You removed {name} from Contacts. Open the page to restore the contact.',
  createdPerson: 'Created {name}.',
  addedItems: 'Added {count} items.',

  startVoiceInput: 'Start voice input',
  stopVoiceInput: 'Stop voice input',
  voiceStarting: 'Getting ready…',
  voiceRecording: 'Listening…',
  voiceTranscribing: 'Preparing your text…',
  voiceTooShort: 'I did not catch enough. Hold the microphone and speak clearly.',
  voiceEmpty: 'Add a name or more detail and try again.',
  voiceFailed: 'Could not prepare the text. Try again.',
  microphoneFailed: 'Could not access the microphone.',
}
