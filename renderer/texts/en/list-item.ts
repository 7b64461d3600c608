/**
 * Asks before a meeting is deleted; {title} goes inside quotation marks that the text already has.
 */
export const listItem = {
  deleteTitle: 'Delete this meeting?',
  deleteBody: 'Do you really want to delete “{title}”? This action cannot be undone.',
}
