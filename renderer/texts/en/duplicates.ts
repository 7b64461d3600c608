/**
 * Words the check of two entries that may be the same, from the question and its reasons to
 * merging, undoing or hiding the match. The direction matters: {intoName} is the entry that stays
 * and {fromName} the one folded into it, so “Maya Lind” and “May Lind” give “Combined May Lind
 * with Maya Lind.” Swapping them would announce that the wrong entry is kept. The nested others
 * rewords texts that speak of people; neutral ones, such as merging and mergeUndone, exist only on
 * the outer level.
 */
export const duplicates = {
  reviewTitle: 'Review possible duplicates',
  possibleMatch: 'Possible duplicate',
  pairQuestion: 'Could {intoName} and {fromName} be the same person?',
  person: '{name} ({details})',
  reasonSameName: 'They have the same name.',
  reasonNickname: 'These names may be related.',
  reasonNamePrefix: 'One name may be a shorter form of the other.',
  reasonSameOrganization: 'Both people are connected to {organization}.',
  reasonDifferentOrganizations: 'These people are connected to different organizations.',

  mergeTitle: 'Merge these people?',
  mergeDescription: 'Keep {intoName} and combine the details from {fromName}. You can undo this action.',
  keepPerson: 'Keep {name}',
  merge: 'Merge people',
  merging: 'Merging…',
  merged: 'Combined {fromName} with {intoName}.',
  mergeFailed: 'Could not merge these people. Try again.',
  mergeUndone: 'The merge was undone.',

  notDuplicate: 'Not a duplicate',
  notDuplicateDescription: 'Hide this match from future duplicate reviews.',
  markedNotDuplicate: 'This match is hidden from future reviews.',
  matchRestored: 'This match is offered again.',
  notDuplicateFailed: 'Could not save this choice. Try again.',

  /** The same for organisations, projects and tools. */
  others: {
    pairQuestion: 'Could {intoName} and {fromName} be the same?',
    person: '{name} ({details})',
    reasonSameOrganization: 'Both are connected to {organization}.',
    reasonDifferentOrganizations: 'They are connected to different organizations.',
    mergeTitle: 'Merge these entries?',
    merge: 'Merge entries',
    mergeFailed: 'Could not merge these entries. Try again.',
  },
}
