/*
 * A question is answered from the memory database when that is open and from transcripts
 * otherwise, and both ways give a full reply and the material it was based on. The reply is then
 * split into text to display and vault operations. Operations pass two sieves, grounds in the
 * user's message and a clear contact, before they are written in one go, and what fails either is
 * returned as refused. The account scope goes along through each step, so a change of account ends
 * the request.
 */
import type { HomeAnswer, VaultAskRequest } from '../../../common/home-chat.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { SELF_ID, type VaultProfile, type VaultStore } from '../../../common/identity/vault-store.ts'
import { type AccountScope, throwIfAccountChanged } from '../../basics/account-scope.ts'
import { CancellableRequests } from '../../basics/cancellable-requests.ts'
import { type MessageContext, opMatchesUserMessage } from '../model/grounding.ts'
import { withKnownContacts, withNames } from '../model/known-contacts.ts'
import { splitVaultOps } from '../model/model-ops.ts'
import type { VaultContext } from '../vault-context.ts'
import { lastTurns } from './conversation.ts'
import { withoutOpenRequest } from './open-request.ts'
import { TranscriptAnswers } from './transcript-answer.ts'

/** Answers questions about all meetings, and records what the user states in them about people. */
export class HomeChat extends CancellableRequests {
  readonly #context: VaultContext
  readonly #fromTranscripts: TranscriptAnswers

  constructor(context: VaultContext) {
    super()
    this.#context = context
    this.#fromTranscripts = new TranscriptAnswers(context)
  }

  askHome(
    request: VaultAskRequest,
    onDelta: (text: string) => void,
    scope: AccountScope,
  ): Promise<HomeAnswer> {
    const answer = async (cancelled: AbortSignal): Promise<HomeAnswer> => {
      // Either a cancel or the end of the account's scope stops the work. The same signal mutes
      // the stream below and empties the list of operations, so a late reply changes nothing.
      const signal = AbortSignal.any([cancelled, scope.signal])
      const { full, extras, material } = await this.#answer(
        request,
        text => signal.aborted || onDelta(text),
        signal,
        scope,
      )
      // a model that asked for meetings to the last has given no answer
      const { display, ops } = splitVaultOps(withoutOpenRequest(full))
      const { vault } = this.#context
      const said: MessageContext = {
        store: await vault.getStore(scope),
        material,
        earlier: lastTurns(request.messages, 4)
          .map(({ content }) => content)
          .join('\n'),
      }
      // groupBy leaves out a group that has no members, hence the defaults.
      const { grounded = [], refused = [] } = Object.groupBy(signal.aborted ? [] : ops, op =>
        opMatchesUserMessage(op, request.question, said) ? 'grounded' : 'refused',
      )
      const { clear, unclear } = withKnownContacts(grounded, said.store)
      const shown = vault.project(said.store, scope)
      // Without an open memory database nothing is added, and the operations go on as the model
      // gave them.
      const own = vault.bridge(scope) ? clear.flatMap(op => ownJob(op, shown, request.question)) : []
      // a new employer ends the other jobs, but not those that are told beside it
      const beside = clear.findIndex(({ op }) => op === 'addRelationship')
      // [setProfile, addRelationship] becomes [setProfile, role, org, addRelationship]. Without a
      // relationship the additions go to the end.
      const told = clear.toSpliced(beside < 0 ? clear.length : beside, 0, ...own)
      const { changes, savedOps } =
        told.length > 0 ? await vault.applyRouted(told, 'chat', scope) : { changes: [], savedOps: [] }
      return {
        ...extras,
        display,
        appliedOps: changes.length,
        changes,
        savedOps: withNames(savedOps, said.store),
        refusedOps: [...refused, ...unclear.map(({ op }) => op)],
      }
    }
    return this.cancellable(request.requestId, answer).catch(error => {
      // After a change of account this error replaces whatever the aborted work threw, so callers
      // can tell the two apart.
      throwIfAccountChanged(scope)
      throw error
    })
  }

  async #answer(
    request: VaultAskRequest,
    onDelta: (text: string) => void,
    signal: AbortSignal,
    scope: AccountScope,
  ) {
    const { vault } = this.#context
    await vault.whenMemoryOpen()
    const memory = vault.bridge(scope)
    if (memory) return memory.answerHome(request, onDelta, signal)
    const store = await vault.getStore(scope)
    return { ...(await this.#fromTranscripts.answer(request, onDelta, signal, store)), extras: {} }
  }
}

/** What the user says of their job goes to their card, too, where the role moves along to a new employer. */
function ownJob(op: VaultOp, { profile = {}, entities }: VaultStore, message: string): VaultOp[] {
  if (op.op !== 'setProfile') return []
  const { role, org } = op.profile
  const card: VaultProfile = entities[SELF_ID]?.attributes ?? {}
  // models repeat the rest of the profile, and so what the user has taken back on the card
  const isNamed = (value: string) => message.toLowerCase().includes(value.toLowerCase())
  // A role equal to the profile's counts only if the message names it, since it may just be
  // repeated.
  const isRoleTold = role && (role !== profile.role || isNamed(role))
  const isMoving = org && (org !== profile.org || (!card.org && isNamed(org)))
  const does = isRoleTold ? role : isMoving && card.role
  const set = (key: string, value: string) => ({ op: 'setAttribute', entity: 'self', key, value }) as const
  return [...(does ? [set('role', does)] : []), ...(isMoving ? [set('org', org)] : [])]
}
