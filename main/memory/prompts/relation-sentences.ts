/*
 * Puts a stored relation into a sentence addressed to the user, such as "You work at Bo
 * (current)". The user's end of the relation selects a phrase table; a type the table lacks is
 * worded from its label. The details on role, dates and validity are appended in both cases and
 * can also be used alone.
 */
import { isOver } from '../../../common/memory/validity.ts'
import { today } from '../db/times.ts'

interface RelationFacts {
  from_id: string
  to_id: string
  type: string
  /**
   * Wording for a type without a phrase; it is ignored when the table has one.
   */
  label: string | null
  status: string
  role: string | null
  valid_from: string | null
  valid_to: string | null
}

const userAsSourcePhrases = new Map([
  ['works_at', 'You work at {other}'],
  ['client_of', 'You are a client of {other}'],
  ['partner_of', 'You are a partner of {other}'],
  ['investor_in', 'You invest in {other}'],
  ['friend_of', 'You are a friend of {other}'],
  ['colleague_of', 'You are a colleague of {other}'],
  ['reports_to', 'You report to {other}'],
  ['member_of', 'You are a member of {other}'],
  ['owner_of', 'You own {other}'],
  ['introduced_by', 'You were introduced by {other}'],
  ['family_of', 'You are family of {other}'],
  ['knows', 'You know {other}'],
])

/**
 * Separate from the other table because direction changes the meaning: works_at towards the user
 * reads "{other} works for you".
 */
const userAsTargetPhrases = new Map([
  ['works_at', '{other} works for you'],
  ['client_of', '{other} is your client'],
  ['partner_of', '{other} is your partner'],
  ['investor_in', '{other} invests in you'],
  ['friend_of', '{other} is your friend'],
  ['colleague_of', '{other} is your colleague'],
  ['reports_to', '{other} reports to you'],
  ['member_of', '{other} is a member of your team'],
  ['introduced_by', 'You introduced {other}'],
  ['family_of', '{other} is your family'],
  ['knows', '{other} knows you'],
])

/**
 * Tells a label that is a verb from one that is a noun: "met" gives "You met Bo", "mentor" gives
 * "Bo is your mentor". The word boundary keeps "island" from counting as "is".
 */
const relationVerbPattern =
  /^(?:met|meets?|meeting|will|is|was|has|had|works?|worked|introduce[ds]|knows?|knew|hire[ds]|called|emailed|visited|sent|talked|spoke|signed|pays|paid|owes|asked|helped|helps|advise[ds]|represents|represented)\b/i

/** Null unless the user stands at exactly one end of the relation. */
export function relationToUserSentence(
  relation: RelationFacts,
  nameOf: (id: string) => string,
): string | null {
  const fromUser = relation.from_id === 'person:self'
  // Equal when the user is at both ends or at neither.
  if (fromUser === (relation.to_id === 'person:self')) return null
  const other = nameOf(fromUser ? relation.to_id : relation.from_id)
  const phrase = (fromUser ? userAsSourcePhrases : userAsTargetPhrases).get(relation.type)
  // The replacement is a function so that a dollar sign in a name is inserted as it is and not
  // read as a replacement pattern.
  const sentence = phrase?.replace('{other}', () => other) ?? labelSentence(relation, other, fromUser)
  return sentence + relationDetails(relation)
}

/** The role, the dates and whether it still holds: how every relation sentence ends. */
export function relationDetails({ role, status, valid_from, valid_to }: RelationFacts): string {
  // Either sign is enough: an active relation whose end date has passed is former as well.
  const isFormer = status !== 'active' || isOver(valid_to)
  // Missing parts join as empty text. Former is tested before "not yet", and dates compare as
  // strings: "2026-05" is greater than "2026-03-02".
  return [
    role && ` (${role})`,
    valid_from && ` from ${valid_from}`,
    valid_to && ` until ${valid_to}`,
    isFormer ? ' (former)' : (valid_from ?? '') > today() ? ' (not yet)' : ' (current)',
  ].join('')
}

function labelSentence(relation: RelationFacts, other: string, fromUser: boolean): string {
  // An empty label falls back to the type, with spaces for underscores.
  const label = (relation.label || relation.type.replaceAll('_', ' ')).trim()
  if (relationVerbPattern.test(label)) return fromUser ? `You ${label} ${other}` : `${other} ${label} you`
  return fromUser ? `${other} is your ${label}` : `You are ${other}'s ${label}`
}
