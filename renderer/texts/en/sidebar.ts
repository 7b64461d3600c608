/*
 * Supplies the English sidebar wording for starting, importing, filtering and merging meetings.
 * `WEB_BASE` is built into the share-link placeholder when the module loads. Brace tokens in the
 * other strings stay as text for the code that shows them.
 */
import { WEB_BASE } from '../../../common/product.ts'

/**
 * One and many are separate keys because the verb changes too: with `{n}` as 3 the text is "3
 * meetings need names", while the singular has its 1 written in. `mergingStart` needs no values,
 * but `merging` needs both `{done}` and `{total}`.
 */
export const sidebar = {
  newMeeting: 'New meeting',
  importMeeting: 'Import meeting',
  importing: 'Importing…',
  addShared: 'Add shared',
  addSharedHint: 'Paste a share link',
  addSharedPlaceholder: `${WEB_BASE}/m/…`,
  filterAll: 'All',
  filterRecorded: 'Recorded',
  filterUploaded: 'Uploaded',
  uploaded: 'Uploaded',
  needNames: '{n} meetings need names',
  needNamesOne: '1 meeting needs names',
  noMatch: 'No meetings match your search.',
  mergeCount: 'Merge {n} into one',
  mergeConfirmTitle: 'Merge into one meeting?',
  mergeConfirmBody:
    'The {n} selected recordings will be combined in time order into one new meeting with continuous audio and a single transcript. The originals are kept unchanged.',
  mergeGo: 'Merge',
  merging: 'Merging… part {done} of {total}',
  mergingStart: 'Merging…',
  mergedSilent: 'Merged, but some sound is missing',
  mergedSilentBody:
    'The new meeting is silent where these recordings could not be read: {titles}. Keep those meetings, or their sound is lost.',
  openMerged: 'Open the new meeting',
  mergeFailed: 'Could not merge these meetings. Check that each one still has its recording, then try again.',
}
