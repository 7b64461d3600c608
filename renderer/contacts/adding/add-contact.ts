import { entityById, resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import type { Translate } from '../../texts/language.tsx'
import { changeVault } from '../change-vault.ts'
import { hiddenContactNamed } from '../hidden-contact.ts'
import type { QuickInputRoute } from './quick-input.ts'

export interface AddResult {
  kind: 'success' | 'error'
  message: string
  /** The person who was created from a name. */
  entityId?: string | null
  /** They were known before: a contact, or one that the user removed. */
  existed?: boolean
}

/** Creates a person of that name, or has the language model find people and facts in the text. */
export async function addContact({ route, input }: QuickInputRoute, t: Translate): Promise<AddResult> {
  const failed: AddResult = { kind: 'error', message: t('add.voiceFailed') }
  if (route === 'directPerson') {
    const asked = new Date().toISOString()
    const store = await changeVault(
      bridge()?.vault.applyEdit([{ op: 'upsertEntity', kind: 'person', name: input }]),
    )
    if (!store) return failed
    const entityId = resolveEntityId(store, input, 'person')
    const hiddenId = entityId ? null : await hiddenContactNamed(input)
    if (hiddenId)
      return {
        kind: 'success',
        message: t('add.hiddenPerson', { name: input }),
        entityId: hiddenId,
        existed: true,
      }
    const createdAt = (entityId && entityById(store, entityId)?.createdAt) || asked
    return {
      kind: 'success',
      message: t(createdAt < asked ? 'add.knownPerson' : 'add.createdPerson', { name: input }),
      entityId,
      existed: createdAt < asked,
    }
  }
  const reply = await changeVault(bridge()?.vault.createFromText(input))
  if (!reply) return failed
  const count = reply.changes.length
  return count > 0
    ? { kind: 'success', message: t('add.addedItems', { count }) }
    : { kind: 'error', message: t('add.voiceEmpty') }
}
