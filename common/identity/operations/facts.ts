/*
 * Records and removes facts and relationships in the store. Ids are derived from what a record
 * links, so saying the same thing again replaces the entry instead of adding a second one.
 * Subjects and both ends of a relationship are created when they are not known yet. Facts are
 * guarded by source rank, relationships are not.
 */
import { ownValue } from '../../values.ts'
import { addMeetingId, getOrCreateEntity } from '../entities.ts'
import { factIdFor, relationshipIdFor } from '../entity-ids.ts'
import { sourceRank } from '../source-rank.ts'
import { applied, type Operation, unchanged } from './outcome.ts'

export const setFact: Operation<'setFact'> = (store, op, context) => {
  const { predicate, object } = op
  const { source, meetingId, now } = context
  const subject = getOrCreateEntity(store, op.subject, context, op.kind)
  // The object is not part of the id: a new value for the same subject and predicate lands on the
  // old entry.
  const id = factIdFor(subject.id, predicate)
  const old = store.facts[id]
  if (old && sourceRank(old.source) > sourceRank(source)) {
    return unchanged(`Kept fact ${subject.name} ${predicate} (your edit outranks meetings)`, old)
  }
  // The record is replaced as a whole, so an earlier `sourceMeetingId` does not survive an update
  // made outside a meeting. A given confidence of 0 is kept, since only a missing one falls back
  // to 0.95 or 0.7.
  store.facts[id] = {
    id,
    subjectId: subject.id,
    predicate,
    object,
    source,
    ...(meetingId && { sourceMeetingId: meetingId }),
    confidence: op.confidence ?? (source === 'chat' || source === 'manual' ? 0.95 : 0.7),
    updatedAt: now,
  }
  addMeetingId(subject, meetingId)
  return applied(`${old ? 'Updated' : 'Recorded'} fact: ${subject.name} ${predicate} ${object}`, old)
}

export const deleteFact: Operation<'deleteFact'> = (store, { factId }) => {
  const old = ownValue(store.facts, factId)
  delete store.facts[factId]
  return applied(`Deleted fact ${factId}`, old)
}

export const addRelationship: Operation<'addRelationship'> = (store, op, context) => {
  const from = getOrCreateEntity(store, op.from, context, 'person')
  const to = getOrCreateEntity(store, op.to, context, 'org')
  // Direction and type count: the same two entities linked the other way round, or by another
  // type, get a separate entry.
  const id = relationshipIdFor(from.id, op.type, to.id)
  const old = store.relationships[id]
  store.relationships[id] = {
    id,
    fromId: from.id,
    toId: to.id,
    type: op.type,
    source: context.source,
    updatedAt: context.now,
  }
  return applied(`Linked ${from.name} ${op.type} ${to.name}`, old)
}

export const deleteRelationship: Operation<'deleteRelationship'> = (store, { relationshipId }) => {
  const old = ownValue(store.relationships, relationshipId)
  delete store.relationships[relationshipId]
  return applied(`Removed relationship ${relationshipId}`, old)
}
