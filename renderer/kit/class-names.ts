/**
 * Joins the truthy names: 'a', false, 'b' gives 'a b'.
 */
export function classNames(...names: Array<string | false | null | undefined>): string {
  return names.filter(Boolean).join(' ')
}
