import { phraseList } from './phrase-list.ts'

const NOT = "(n['’]t|nt| not)"

/** Somebody chases a promise. */
export const NOT_RECEIVED_PATTERN = phraseList(
  `never (got|received|saw|heard back), not( yet)?( been)? (received|arrived|delivered|sent|seen|shared)
  has${NOT}( yet)? (arrived|come|been (sent|delivered|shared)), have${NOT} (received|got|gotten|seen)
  still (waiting|missing|no|has${NOT}), did${NOT} (get|receive), overdue, was due`,
  'まだ届いて, 届いていません, 届いていない, 未着, まだ受け取って, まだもらって, まだいただいて, 遅れて',
)

/** Models copy the subject "self" into the statement, where the user's name belongs. */
export function replaceSelfWord(statement: string, selfName: string | null): string {
  const name = selfName?.trim() || 'The user'
  return statement.replace(/(?:^[Ss][Ee][Ll][Ff]|\bSelf)\b(?!-|['’](?!s\b))/g, () => name)
}
