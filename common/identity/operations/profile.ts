/*
 * Updates the user's profile and keeps the self entity in step with it. When the request gives a
 * name, people who share a name or alias with self are then merged into it. The order matters:
 * self is brought up to date first, because the search for namesakes reads its alias keys.
 */
import { deepCopy } from '../../values.ts'
import { selfAliasKeys, upsertSelfEntity } from '../entities.ts'
import { compareIds } from '../entity-ids.ts'
import { normalizeNameKey } from '../name-key.ts'
import { SELF_ID, type VaultStore } from '../vault-store.ts'
import { mergeEntities } from './duplicates.ts'
import { applied, type Operation } from './outcome.ts'

export const setProfile: Operation<'setProfile'> = (store, op, context) => {
  // Copied before anything is written, since the steps below may change the self entity in place.
  const prev = deepCopy({ profile: store.profile, self: store.entities[SELF_ID] })
  store.profile = { ...store.profile, ...op.profile }
  if (store.profile.name?.trim()) {
    upsertSelfEntity(store, store.profile.name, context)
    // who only tells their job says nothing of others by their name
    for (const from of op.profile.name ? namesakesOfSelf(store) : []) {
      // Each merge gets an audit entry of its own with its own snapshot, apart from the outcome of
      // the profile change.
      const merge = { op: 'mergeEntities', into: SELF_ID, from } as const
      const { summary, prev: snapshot } = mergeEntities(store, merge, context)
      store.audit.push({ at: context.now, source: context.source, summary, op: merge, prev: snapshot })
    }
  }
  return applied('Updated your profile', prev)
}

function namesakesOfSelf(store: VaultStore): string[] {
  const keys = selfAliasKeys(store)
  // Sorting by id makes the merge order independent of the order in which the store holds its
  // entities.
  return Object.values(store.entities)
    .filter(({ id, kind }) => kind === 'person' && id !== SELF_ID)
    .filter(({ name, aliases }) => [name, ...aliases].some(known => keys.has(normalizeNameKey(known))))
    .map(({ id }) => id)
    .sort(compareIds)
}
