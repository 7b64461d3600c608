import { normalizeNameKey } from '../../common/identity/name-key.ts'
import { MemoryApi } from '../memory/client/api.ts'

/** The contact of that name that the user removed from Contacts. The identity store, as pages see it, leaves it out. */
export async function hiddenContactNamed(name: string): Promise<string | null> {
  const query = name.trim().replace(/\s+/g, ' ')
  const result = await MemoryApi.listEntities({ query, includeArchived: true })
  const isNamed = (each: string) => normalizeNameKey(each) === normalizeNameKey(name)
  const hidden =
    result.success && result.data.find(row => row.archived && [row.name, ...row.aliases].some(isNamed))
  return hidden ? hidden.id : null
}
