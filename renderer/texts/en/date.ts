/**
 * Words a day relative to now; with {n} as 3, daysAgo reads “3 days ago”.
 */
export const date = {
  today: 'Today',
  yesterday: 'Yesterday',
  daysAgo: '{n} days ago',
}
