/**
 * The English texts for deleting an account: what is removed, the confirmation by typing the
 * address, and the outcomes from success to a deletion that stopped part way. `desc_local` is a
 * form of `desc`: `lookupText` tries it when asked for the form `local` and otherwise takes the
 * plain key, so both must make sense in the same place. The words in braces, such as {email}, are
 * places to fill and must keep their spelling in a translation. The Japanese tree must have every
 * key that stands here.
 */
export const accountDelete = {
  title: 'Delete account',
  desc: 'Permanently delete your Tavrine account, your meetings in the cloud and your share links.',
  desc_local:
    'Permanently delete your Tavrine account, the synced copies of your meetings and your share links.',
  open: 'Delete account…',
  intro: 'Deleting your account permanently removes:',
  itemMeetings: 'Every meeting in your account: recordings, transcripts, summaries and chats',
  itemShares: 'Your share links, which stop opening at once',
  itemMemory: 'Your notes, contacts, chats, dictations and all that Tavrine remembers, also on this computer',
  itemKeys: 'Your encryption keys, including the copy Tavrine keeps',
  itemSignIn: 'Your sign in on every device',
  permanent: 'This cannot be undone.',
  localFiles: 'Meeting files saved on this computer stay in your Tavrine folder until you remove them.',
  typeEmail: 'Type {email} to confirm',
  confirm: 'Delete my account',
  deleting: 'Deleting your account…',
  cancel: 'Cancel',
  blockedRecording: 'Stop the current recording first.',

  done: 'Your account is deleted. You are signed out.',
  unclear:
    'No answer came when you deleted the account {email}. To see whether it still exists, try to sign in.',
  ownsTeam:
    'You own a team that still has members. Remove them or hand the team to someone else first, then try again.',
  partial: 'Deletion stopped part way. Try again; it continues where it stopped.',
  expired: 'Your sign in ended. Sign in again, then try again.',
  mismatch: 'That is not the email of this account.',
  unavailable:
    'Deletion is unavailable right now. Contact support and we delete your account and all its data.',
  error: 'Something went wrong. Check your connection and try again.',
}
