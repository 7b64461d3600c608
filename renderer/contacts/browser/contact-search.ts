/*
 * Splits contacts into those to show and the archived ones to offer separately. Two sources work
 * together: a local match on each contact's own text, which follows the typing at once, and a
 * query to the memory, which follows after a delay. One unfiltered listing supplies the overviews
 * that tell which contacts are archived.
 */
import { useMemo } from 'react'
import { searchKey, searchText } from '../../../common/identity/name-key.ts'
import type { VaultEntity } from '../../../common/identity/vault-store.ts'
import type { EntityOverview } from '../../../common/memory/views.ts'
import { useTyped } from '../../kit/passing.ts'
import { useMemoryQuery } from '../../memory/client/query.ts'
import type { Contact } from '../model/contact-rows.ts'

export type KindFilter = 'all' | 'person' | 'org'

const SEARCH_DELAY_MS = 150

/** The contacts that match by their own fields, or by what the memory knows about them, and the hidden ones by name. */
export function useContactSearch(
  contacts: Contact[],
  search: string,
  kind: KindFilter,
): { shown: Contact[]; hidden: EntityOverview[]; overviews: ReadonlyMap<string, EntityOverview> } {
  const { data: listed } = useMemoryQuery(['listEntities'], memory =>
    memory.listEntities({ includeArchived: true, includeSelf: true, limit: 1000 }),
  )
  // Empty until the listing arrives; until then no contact counts as archived.
  const overviews = useMemo(() => new Map(listed?.map(row => [row.id, row])), [listed])

  const typed = search.trim()
  const query = useTyped(typed, SEARCH_DELAY_MS)
  // An empty query would repeat the listing above, and without overviews the archived hits
  // couldn't be told apart.
  const enabled = query !== '' && overviews.size > 0
  const { data: found } = useMemoryQuery(
    ['listEntities', query],
    memory => memory.listEntities({ query, includeArchived: true, limit: 200 }),
    { enabled, keepPrevious: true },
  )

  const shown = useMemo(() => {
    const wanted = searchKey(typed)
    // keepPrevious can leave rows of an earlier query in found, so they are ignored once the
    // search is disabled.
    const hits = new Set(enabled ? found?.map(({ id }) => id) : [])
    const isShownWith = ({ subtitle, relationSummary }: EntityOverview) =>
      [subtitle, relationSummary].some(text => text && searchText(text).includes(wanted))
    // A tool passes under "all" alone, as kind has no value for it. An empty search lets every
    // unarchived contact of the kind through.
    return contacts.filter(({ entity }) => {
      const overview = overviews.get(entity.id)
      return (
        (kind === 'all' || entity.kind === kind) &&
        !overview?.archived &&
        (!wanted ||
          hits.has(entity.id) ||
          contactText(entity).includes(wanted) ||
          (overview && isShownWith(overview)))
      )
    })
  }, [contacts, typed, kind, overviews, found, enabled])
  const hidden = useMemo(() => {
    const wanted = searchKey(typed)
    // Keyed by id, so a row in both results appears once, in the version from found.
    const rows = new Map([...(listed ?? []), ...((enabled && found) || [])].map(row => [row.id, row]))
    return [...rows.values()].filter(
      ({ archived, name, aliases, ...row }) =>
        archived &&
        row.kind !== 'project' &&
        (kind === 'all' || row.kind === kind) &&
        [name, ...aliases].some(each => searchText(each).includes(wanted)),
    )
  }, [listed, found, enabled, typed, kind])
  return { shown, hidden, overviews }
}

/**
 * Keyed by the entity object: a changed entity needs a new object to get a new text.
 */
const searchTexts = new WeakMap<VaultEntity, string>()

function contactText(entity: VaultEntity): string {
  const { name, aliases, attributes } = entity
  // The line breaks keep a match from running from the end of one field into the next.
  const text =
    searchTexts.get(entity) ??
    [name, ...aliases, ...Object.entries(attributes).flat()].map(text => searchText(String(text))).join('\n')
  searchTexts.set(entity, text)
  return text
}
