/** Models copy the subject "self" into the statement, where the user's name belongs. */
export function replaceSelfWord(statement: string, selfName: string | null): string {
  const name = selfName?.trim() || 'The user'
  return statement.replace(/(?:^[Ss][Ee][Ll][Ff]|\bSelf)\b(?!-|['’](?!s\b))/g, () => name)
}
