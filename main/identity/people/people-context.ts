/*
 * Assembles blocks of background on people for the meeting chat. Participants come from matches
 * already linked to a contact, mentioned people from the names in a question; both end in block,
 * which puts a heading above one personBrief per entity. The store is fetched anew on each call
 * for the account active then, so nothing is cached between questions.
 */
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultEntity, VaultStore } from '../../../common/identity/vault-store.ts'
import { distinctValues } from '../../../common/values.ts'
import { meetingSummaries } from '../meeting-summaries.ts'
import type { VaultContext } from '../vault-context.ts'
import { mentionedEntities, personBrief } from './person-brief.ts'

export type PeopleContext = ReturnType<typeof createPeopleContext>

const KNOWN_PARTICIPANTS = `=== KNOWN PARTICIPANTS (from your Tavrine Vault) ===
These people in the meeting are already in the Vault; use their background to help during the conversation.`

const MENTIONED_PEOPLE = `=== PEOPLE MENTIONED IN YOUR QUESTION (from your Tavrine Vault) ===
The user asked about someone who is not necessarily in this meeting: this is what the Vault knows, so use it proactively and do not ask the user who the person is.`

/** Prompt blocks for the meeting chat from the identity store; empty when there is nothing to say. */
export function createPeopleContext({ vault, library }: Pick<VaultContext, 'vault' | 'library'>) {
  async function block(heading: string, store: VaultStore, entities: VaultEntity[]): Promise<string> {
    // Checked before the summaries are read, so a question that names nobody costs no pass over
    // the meetings.
    if (entities.length === 0) return ''
    const meetings = await meetingSummaries(library, store.excludedMeetingIds)
    return [heading, ...entities.map(entity => personBrief(store, entity, meetings))].join('\n\n')
  }

  return {
    async participantContextFor(matches: ReadonlyArray<{ action: string; entityId?: string }>) {
      // Matches with another action are not settled links and add nothing to the prompt.
      const ids = distinctValues(
        matches.filter(({ action }) => action === 'link').map(({ entityId }) => entityId),
      )
      if (ids.length === 0) return ''
      const store = await vault.getPromptStore(vault.account())
      // Two ids that lead to the same record give one brief, and ids without an entity drop out.
      return block(KNOWN_PARTICIPANTS, store, distinctValues(ids.map(id => entityById(store, id))))
    },

    // excludedIds lets a caller leave out people it has covered elsewhere, whatever the question
    // says.
    async mentionContextFor(question: string, excludedIds: readonly string[] = []) {
      const store = await vault.getPromptStore(vault.account())
      return block(
        MENTIONED_PEOPLE,
        store,
        mentionedEntities(question, store).filter(({ id }) => !excludedIds.includes(id)),
      )
    },
  }
}
