/*
 * Applies entities and profile data that arrive by sync, replacing what is there without weighing
 * sources or setting `updatedAt`.
 */
import { deepCopy } from '../../values.ts'
import { entityById } from '../resolve-entity.ts'
import { applied, type Operation, unchanged } from './outcome.ts'

export const syncPutEntity: Operation<'syncPutEntity'> = (store, { entity }) => {
  const replaced = entityById(store, entity.id)
  // The copy keeps later edits in the store from reaching into the operation itself.
  store.entities[entity.id] = deepCopy(entity)
  return applied(`Synced ${entity.name}`, replaced && { id: entity.id })
}

export const syncRemoveEntity: Operation<'syncRemoveEntity'> = (store, { entity: id }) => {
  if (!entityById(store, id)) return unchanged('')
  delete store.entities[id]
  return applied('Synced a removal', { id })
}

/**
 * Unlike `setProfile`, this replaces the whole profile. A missing profile or an empty list removes
 * the field.
 */
export const syncPutProfile: Operation<'syncPutProfile'> = (store, { profile, excludedMeetingIds }) => {
  if (profile) store.profile = { ...profile }
  else delete store.profile
  if (excludedMeetingIds.length > 0) store.excludedMeetingIds = [...excludedMeetingIds]
  else delete store.excludedMeetingIds
  return applied('Synced your profile')
}
