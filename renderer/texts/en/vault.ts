/**
 * Words the English contacts area, from the welcome examples through chat, clean-up and rebuild to
 * the notices after saving. Users read "contacts" where many keys say vault, so a key's name does
 * not show the wording. With `{done}` as 3 and `{total}` as 10, `learningMeetings` reads "Learning
 * from meetings 3/10…". `savedToVaultMore` needs `{summary}` and `{n}`, while `savedToVault` takes
 * the summary alone. Square brackets in `onboardingStarter` mark parts for the user to replace and
 * are not tokens. `cleanupIntro` promises that nothing changes before confirmation, so the
 * clean-up flow has to keep that order.
 */
export const vault = {
  vault: 'Contacts',
  hideVault: 'Hide contacts',
  showVault: 'Show contacts',

  welcomeTitle: 'Welcome to Tavrine',
  welcomeDesc:
    'Tavrine gets smarter when it knows your world. Brain dump who you are and the people you work with, and it organizes everything into your contacts. You can edit it any time.',
  welcome1: 'Who you are: your role, your company, what you are working on.',
  welcome2: 'The people you meet with often, and their roles.',
  welcome3: 'Your clients and partners.',
  tellAboutYou: 'Tell Tavrine about you',
  tryHeader: 'Try:',
  try1: '“What happened this week across my meetings?”',
  try2: '“What did we decide about pricing?”',
  try3: '“Maya Torres runs operations at Fernhill, a new client.” (updates your contacts)',
  /** The user goes on typing after it, so it ends with a space. */
  onboardingStarter:
    "Here's me and my world: I'm [your name], [your role] at [your company]. We do [what your company does]. People I meet with often: ",

  tavrineVault: 'Contacts',
  graphTooltip: 'Open the graph view',
  cleanUp: 'Clean up',
  cleaning: 'Cleaning…',
  cleanUpTooltip: "Remove entries that aren't part of your network",
  rebuild: 'Rebuild',
  building: 'Building…',
  searchVault: 'Search',
  you: 'You',
  me: 'Me',
  organizations: 'Organizations',
  people: 'People',
  tools: 'Tools',
  vaultEmpty: 'No contacts yet. Tell the chat about your people and clients, or rebuild from your meetings.',
  noVaultMatch: 'No matches for “{q}”.',

  askBusiness: 'Ask your business anything…',
  send: 'Send',
  newChat: 'New chat',
  history: 'History',
  deleteChat: 'Delete chat',

  readingMeetings: 'Reading meetings…',
  learningMeetings: 'Learning from meetings {done}/{total}…',
  cleanedUp: "Cleaned up {n} entries that weren't yours",
  cleanupIntro: 'Review items to remove and possible duplicates. Nothing changes until you confirm.',
  removalCandidates: 'Items to remove',
  mergeSuggestions: 'Possible duplicates',
  noRemovalCandidates: 'No items are suggested for removal.',
  noMergeSuggestions: 'No possible duplicates were found.',
  cleanupConfirm: 'Remove {n}',
  undo: 'Undo',
  undone: 'Restored contacts to how they were',

  noteMicStop: 'Stop',

  savedToVault: 'Saved to contacts: {summary}',
  savedToVaultMore: 'Saved to contacts: {summary} (+{n} more)',
  notSaved:
    'Not saved, because your message didn’t clearly say so or another contact has the name: {summary}',
  noAnswer: '(no answer)',
  noteCitation: 'Note: {title}',

  kindPerson: 'Person',
  kindOrg: 'Organization',
  kindTool: 'Tool',
}
