/**
 * Words the English contacts browser: search, sorting, list states, duplicate banners and recent
 * activity. Token names differ by key, so `mergeBannerMany` needs `{count}` but the meeting counts
 * and `hidden` need `{n}`. `mergeBannerOne` spells out its number and takes no value, whereas
 * `meetingCountOne` still carries `{n}`.
 */
export const vaultBrowser = {
  searchLabel: 'Search',
  searchPlaceholder: 'Search, or paste a share link',
  filterLabel: 'Show',
  filterAll: 'All',
  sortLabel: 'Sort by',
  sortName: 'Name',
  sortLastMet: 'Last met',
  listView: 'List view',
  graphView: 'Graph view',

  mergeBannerOne: 'One possible duplicate needs review.',
  mergeBannerMany: '{count} possible duplicates need review.',
  review: 'Review',

  loading: 'Loading contacts…',
  loadFailed: 'Could not load contacts. Try again.',
  empty: 'No contacts yet.',
  noResults: 'No people or organizations match your search.',
  meetingCountOne: '{n} Meeting',
  meetingCount: '{n} Meetings',
  hidden: 'Removed from Contacts: {n}',
  neverMet: 'No meetings yet',

  recentContext: 'Recent context',
  recentMeetings: 'Recent meetings',
  recentPeople: 'Recently updated people',
}
