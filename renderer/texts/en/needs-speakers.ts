/**
 * Explains why a synced meeting is not linked to anyone yet; allSet and allSetDesc are for when no
 * such meeting is left.
 */
export const needsSpeakers = {
  title: 'Needs speaker names',
  desc: "These meetings aren't linked to anyone in Obsidian yet because their speakers aren't named. Open one, rename its speakers, and it syncs automatically.",
  allSet: 'All set',
  allSetDesc: 'Every synced meeting has named speakers.',
  renameSpeakers: 'Rename speakers →',
}
