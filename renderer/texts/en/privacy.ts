/**
 * Tells the user where recordings, transcripts and usage data are kept or sent. The intro and the
 * four bullets each have a _local twin that makes different statements for running without hosted
 * services, so showing the wrong one would misstate where data goes; a change in data flow needs
 * both checked. The three start texts are separate sentences, each depending on its own service
 * being set. In bullet1_local, {ownSpeech} and {ownModel} each occur twice: a JavaScript replace()
 * with a plain string as its pattern would fill the first and leave the second visible in braces.
 */
export const privacy = {
  title: 'How Tavrine handles your data',
  subtitle: 'A quick one-time note.',
  intro:
    'Your meetings live on your computer, in your Documents folder. Signing in syncs transcripts, summaries, notes, contacts, memory and dictation history to your private account so you can reach them on another machine.',
  intro_local:
    'Without keys, Tavrine writes down only English, on this computer. Summaries, notes and answers come from simple rules, and there is no translation.',
  bullet1:
    'Audio is processed by the transcription service. Transcripts and the notes you save are processed by the AI service for summaries, memory and chat. With API keys of your own, those services are the ones you have the keys for.',
  bullet1_local:
    'For real results, enter API keys for {ownSpeech} (speech) and {ownModel} (language model) in Settings, under “Your own API keys”. Your audio then goes to {ownSpeech}, and the text of your meetings and notes to {ownModel}.',
  startSpeech:
    'Tavrine was started with a speech key: until you enter another, your audio goes to {startSpeech}.',
  startBackupSpeech: 'Whenever speech recognition fails, your audio goes to {startBackupSpeech}.',
  startModel:
    'Tavrine was started with a language model: until you enter a key, the text of your meetings and notes goes to {startModel}.',
  bullet2:
    'Recordings are saved on your computer, with an encrypted copy of the audio in your account; screen recordings are uploaded only if you share them.',
  bullet2_local:
    'Your meetings live in your Documents folder. Your account and its synced copies exist only on this computer too.',
  bullet3: 'Share links are unguessable, private URLs. Only people you send one to can open it.',
  bullet3_local: 'Share links open only on this computer.',
  bullet4:
    'Tavrine reports which features you use, never what you say or write, and the email address typed at a failed sign-in. Crash and error logs are kept locally and only leave your machine if you export them.',
  bullet4_local: 'Usage counts and logs stay on this computer too, unless you export them.',
  gotIt: 'Got it',
}
