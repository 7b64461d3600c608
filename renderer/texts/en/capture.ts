/**
 * The English notices about recording: lost or silent sound, screen capture, permissions, saving
 * and transcription. Some are built from others: with m = 2 and s = 5, `durMinutes` gives "2m 5s",
 * which can fill {duration} in `videoStopped`, while a reason fills the brackets at its end and so
 * has neither a capital nor a full stop. Keys ending in `_notMac` are forms that `lookupText`
 * tries first when asked for `notMac`; the plain text speaks of macOS settings. A notice without
 * such a form falls back to its plain text, which therefore has to suit every system.
 */
export const capture = {
  videoStopped:
    'Screen recording stopped after {duration}. The rest of this meeting is being recorded as audio only. Stop and start a new recording if you need the screen. ({reason})',
  /** One of these four fills {reason} above. */
  reasonRecorderStopped: 'the recorder stopped unexpectedly',
  reasonSourceEnded: 'the screen or camera source ended',
  reasonShareEnded: 'the screen share ended',
  reasonRecorderError: 'the recorder hit an error',
  /** Lengths as the notices around them write them. */
  durSeconds: '{s}s',
  durMinutes: '{m}m {s}s',
  videoShort:
    'Only {video} of screen video was captured for this {meeting} meeting. The audio and transcript are complete.',
  micUnavailable:
    'The microphone could not be opened, so this meeting is recording system audio only. Stop the meeting and pick a specific microphone instead of the system default.',
  micSilent:
    'No sound is reaching Tavrine from {device}. Stop the meeting and choose a specific microphone, or check that no other app has taken it.',
  selectedMic: 'the selected microphone',
  micChanged: 'Microphone device changed. Reconnected.',
  micDisconnected:
    'Microphone disconnected. System audio is still recording. Your mic is recorded again as soon as you connect one.',
  outputChanged: 'Audio output changed. Reconnecting system audio.',
  nothingRecorded:
    'Nothing is being recorded: no sound reaches Tavrine from your microphone or from this computer. The recording goes on as soon as one of them is back.',
  systemAudioStopped:
    'System audio capture stopped. Your mic is still recording. If it doesn’t come back by itself, restart the meeting.',
  systemAudioUnavailable:
    'System audio could not start, so this meeting is recording your mic only. Other people on the call will be missing from the recording. Stop and start the meeting again to retry.',
  systemAudioUnavailableToast: 'System audio could not start. Recording your mic only.',
  screenPermission:
    'Tavrine needs Screen Recording permission. Open System Settings → Privacy & Security → Screen Recording, turn Tavrine on (remove it and add it again if it is already listed), then quit and reopen Tavrine. macOS only applies the change after the app restarts.',
  screenPermission_notMac: 'This computer does not allow Tavrine to record the screen.',
  screenBlack: `The screen recording is coming through black. macOS has not actually granted Screen Recording to this copy of Tavrine. Open System Settings → Privacy & Security → Screen Recording, turn Tavrine off and on (remove it and add it again if needed), then quit and reopen Tavrine. macOS only applies the change after the app restarts. If it keeps happening, get the latest version from {downloadPage}.`,
  screenBlack_notMac:
    'The screen recording is coming through black. Choose another screen or window to record.',
  cameraUnavailable: 'Camera unavailable',
  autoSaveFailed: 'Auto-save failed. Choose a location to save.',
  notSaved: 'Meeting not saved. It will be recovered next time you open the app.',
  /** The reason follows. */
  savedLater: 'The last meeting could not be saved yet. Keep Tavrine open, it goes on trying.',
  savedAfterAll: 'The meeting is saved now.',
  diskFull:
    'The disk is full or can’t be written to. The recording goes on, but make some room so that it can be saved.',
  stopFailed:
    'Tavrine could not finish this meeting. The recording was kept and will be recovered next time you open the app.',
  closeRefused: 'A meeting is being recorded. Press Stop, then close the window.',
  sttConnectFailed: 'Could not connect to the transcription service.',
  liveMeetingTitle: 'Live meeting (in progress)',
}
