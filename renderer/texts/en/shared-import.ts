/**
 * English notices for importing a shared meeting; `{self}`, `{linked}` and `{created}` are three
 * separate counts.
 */
export const sharedImport = {
  already: 'Already in your meetings. Opened it.',
  imported: 'Imported · {self} you · {linked} matched · {created} new',
}
