/**
 * Words the list of meetings deleted on another device, their remaining days and their return. One
 * meeting and several have separate sentences, so {n} as 3 belongs in movedMany. Both sentences
 * repeat the title as the place to look, and the 30 days in desc are fixed text, not a slot.
 */
export const meetingTrash = {
  title: 'Deleted on other devices',
  desc: 'Meetings you delete on another computer move here from this computer. Each one stays for 30 days, then its files are removed.',
  empty: 'Nothing here.',
  daysLeft: '{n} days left',
  lastDay: 'Removed today',
  deletedOn: 'Deleted {date}',
  restore: 'Restore',
  restoring: 'Restoring…',
  restored: 'Restored. The meeting is back on every device.',
  failed: 'Could not restore it. Check your connection and try again.',
  movedOne: 'A meeting deleted on another device moved to Settings > Deleted on other devices.',
  movedMany: '{n} meetings deleted on another device moved to Settings > Deleted on other devices.',
}
