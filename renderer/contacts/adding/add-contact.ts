/*
 * Carries out the route chosen for the user's input and words the outcome for the dialog. A name
 * becomes one edit of the vault, while other text goes to the bridge for extraction. Both requests
 * pass through changeVault, and a falsy answer leads to the refusal text.
 */
import type { IpcResult } from '../../../bridge/contract.ts'
import { entityById, resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { recordedTexts, savedChangesText } from '../../memory/display/recorded-texts.ts'
import type { Translate } from '../../texts/language.tsx'
import { refusalText } from '../../texts/refusal.ts'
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
  if (route === 'directPerson') {
    // Taken before the edit, to tell a new person from a known one: createdAt earlier than this
    // means that they existed. The comparison is on text, so both need the same ISO form.
    const asked = new Date().toISOString()
    const edit = bridge()?.vault.applyEdit([{ op: 'upsertEntity', kind: 'person', name: input }])
    const store = await changeVault(edit)
    if (!store) return failure(edit)
    // The removed contacts are searched only if the name resolves to nobody in the updated store.
    const entityId = resolveEntityId(store, input, 'person')
    const hiddenId = entityId ? null : await hiddenContactNamed(input)
    if (hiddenId)
      return {
        kind: 'success',
        message: t('add.hiddenPerson', { name: input }),
        entityId: hiddenId,
        existed: true,
      }
    // Without a creation time the request's own time is used, which is not earlier than itself, so
    // the person counts as new.
    const createdAt = (entityId && entityById(store, entityId)?.createdAt) || asked
    return {
      kind: 'success',
      message: t(createdAt < asked ? 'add.knownPerson' : 'add.createdPerson', { name: input }),
      entityId,
      existed: createdAt < asked,
    }
  }
  const request = bridge()?.vault.createFromText(input)
  const reply = await changeVault(request)
  if (!reply) return failure(request)
  // Asks about the first unclear name, before looking at whether anything was applied.
  const [name] = reply.unclear
  if (name) return { kind: 'error', message: t('add.whichOne', { name }) }
  if (reply.appliedOps === 0) return { kind: 'error', message: t('add.nothingFound') }
  const saved = recordedTexts(reply.savedOps, t)
  return {
    kind: 'success',
    message: saved.length > 0 ? savedChangesText(saved, t) : t('add.knownDetails'),
  }
}

/**
 * Awaits the promise that changeVault was given, which yields its settled outcome without sending
 * the request again.
 */
async function failure(request: Promise<IpcResult<unknown>> | undefined): Promise<AddResult> {
  return { kind: 'error', message: refusalText('add.failed', await resultOf(request)) }
}
