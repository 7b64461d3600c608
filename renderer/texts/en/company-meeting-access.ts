/** Who may open a meeting: the access picker, its dialog and the chips around a recording. */
export const meetingAccess = {
  levels: {
    private: 'Private',
    people: 'Specific people',
    team: 'My team',
    executive: 'Executives only',
    company: 'Whole company',
  },
  desc: {
    private: 'Only you.',
    privateEmergency:
      'Only you. In an emergency, the people {org} named for emergency access can open it after giving a reason. You are notified and every opening is logged.',
    people: 'You and the colleagues you choose.',
    team: 'Your teammates, plus the people who can open every team’s meetings (by default owners, admins and executives).',
    executive: 'Owners, admins and executives in {org}.',
    company: 'Everyone in {org}, except anyone whose access an admin limited.',
  },
  noColleagues: 'Nobody else has joined {org} yet.',
  peopleCount: '{n} people chosen',
  peopleOne: '1 person chosen',
  zeroAccess:
    'Your meetings use zero access encryption, so only you can open them whatever you choose here. To share with {org}, turn off zero access encryption in Settings.',
  promptTitle: 'Who can open this meeting?',
  promptBody:
    'Choose who in {org} can open the recording, transcript and summary. You can change it during the meeting or any time after.',
  remember: 'Remember this as my default',
  rememberHint: 'Your default is used for new meetings. Meetings you already recorded keep their setting.',
  start: 'Start meeting',
  save: 'Save',
  cancel: 'Cancel',
  chip: 'Who can open: {level}',
  unknown: 'not known',
  chipTitle: 'Who can open this meeting',
  consentReminder: 'Let everyone know this meeting is being recorded.',
  appliedNow: 'Saved.',
  queued: 'Saved. It applies as soon as the meeting reaches the cloud.',
  failed: 'Tavrine could not save who can open this meeting. Try again.',
  needPeople: 'Choose at least one colleague, or pick Private.',
  resetLink: 'Reset link',
  resetTitle: 'Reset the setup link?',
  resetBody:
    'Anyone holding the old link can no longer use it to join. People already in {org} are not affected.',
  resetYes: 'Reset link',
  resetDone: 'New link ready. Send this one from now on.',
}
