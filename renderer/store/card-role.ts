import { firstAttribute } from '../../common/identity/entities.ts'
import { entityById } from '../../common/identity/resolve-entity.ts'
import { useVault } from './vault.ts'

/** What a contact's card says they do. It tells namesakes apart of whom the memory knows no job. */
export function useCardRole(): (entityId: string) => string {
  const { data: store } = useVault()
  return entityId => {
    const entity = store && entityById(store, entityId)
    return entity ? firstAttribute(entity, 'role', 'title') : ''
  }
}
