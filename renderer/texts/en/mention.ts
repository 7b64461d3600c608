/**
 * Words the picker opened by typing @; with {name} as Maya, createPerson reads “Create “Maya””.
 */
export const mention = {
  hint: 'Type @ to mention or add someone.',
  searchLabel: 'Search people',
  existingSection: 'Existing people',
  createSection: 'Create new',
  createPerson: 'Create “{name}”',
  noMatches: 'No matching people.',
  created: '{name} was added to your contacts.',
}
