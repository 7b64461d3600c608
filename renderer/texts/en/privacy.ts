export const privacy = {
  title: 'How Tavrine handles your data',
  subtitle: 'A quick one-time note.',
  intro:
    'Your meetings live on your computer, in your Documents folder. Signing in syncs the transcript and summary to your private account so you can reach them on another machine.',
  bullet1:
    'Audio is processed by our secure transcription service, and transcripts by our AI service for summaries and chat. Nothing else sees your data.',
  bullet2:
    'Recordings are saved on your computer, with an encrypted copy of the audio in your account; screen recordings are uploaded only if you share them.',
  bullet3: 'Share links are unguessable, private URLs. Only people you send one to can open it.',
  bullet4:
    'Tavrine reports which features you use, never what you say or write. Crash and error logs are kept locally and only leave your machine if you export them.',
  gotIt: 'Got it',
}
