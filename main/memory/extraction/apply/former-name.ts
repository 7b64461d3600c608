/*
 * Works out which known name a newly read name replaces, by reading the lines quoted as evidence
 * for it. Only lines that hold a phrase of renaming and the new name count. Stored entities of the
 * same kind, and for a project also the pending ones, are then tested against those lines in one
 * folded spelling. The answer is a name only if exactly one fits.
 */
import { listEntityRows, rowAliases } from '../../rows/entities.ts'
import { containsName, isSearchableKey } from '../../rules/name-in-text.ts'
import { clausesOf, phraseList } from '../../rules/phrase-list.ts'
import { foldForMatch, type NameCandidate } from './name-gate.ts'
import type { ApplyRun } from './run.ts'

const RENAMED = phraseList(
  `(is|are|be) (now|from now on) (called|named|known as), (called|named) .{1,60} (now|from now on), will be (called|named), call it, now goes by, new name
  now (called|named|known as), renam(e|es|ed|ing), rebrand(s|ed|ing)?, chang(e|es|ed|ing) (its|our|the|her|his|their) name, formerly, used to be called
  (heißt|heissen|heißen) (jetzt|nun|ab), umbenannt, benennen .+ um, neuer Name, s'appelle (désormais|maintenant), renommée?, rebaptisée?
  ahora se llama, se llama ahora, renombrad[oa], si chiama ora, ora si chiama, rinominat[oa]`,
  '改名, 改称, 名称を, 名前を.+変, 名前が.+変, という名前に, と呼ぶことに, に変わりました, に名前が',
)

const NEW_NAME_FIRST = phraseList('formerly, used to be called, fr[uü]her, anciennement, antes', '旧, 以前は')

/** "Harbor Relaunch is now called Pier Nine": the new name isn't a second project. Null unless one known name fits. */
export function formerNameOf(run: ApplyRun, { kind, name, evidence }: NameCandidate): string | null {
  const key = foldForMatch(name)
  // Prefers the whole line to the quote, which may leave out the old name; the quote serves when
  // no such line is found.
  const lines = evidence
    .map(
      ({ quote, utteranceId }) => run.meeting?.utterances.find(({ id }) => id === utteranceId)?.text ?? quote,
    )
    .filter(text => RENAMED.test(text))
    .map(foldForMatch)
    .filter(text => containsName(text, key))
  if (lines.length === 0) return null
  const known = listEntityRows(run.db, { kind }).map(row => ({
    name: row.name,
    forms: [row.name, ...rowAliases(row)],
  }))
  const heard =
    kind === 'project' ? [...run.pendingProjects.values()].map(({ name }) => ({ name, forms: [name] })) : []
  // A form inside the new name is passed over: "Harbor" would be found wherever "Harbor Relaunch"
  // is.
  const fitting = [...known, ...heard].filter(({ forms }) =>
    forms
      .map(foldForMatch)
      .some(
        form =>
          isSearchableKey(form) && !key.includes(form) && lines.some(text => isFormerIn(text, form, key)),
      ),
  )
  // The set merges equal names, so a project both stored and pending counts once, while two
  // different names give null.
  const [former, another] = new Set(fitting.map(({ name }) => name))
  return former && !another ? former : null
}

function isFormerIn(line: string, former: string, name: string): boolean {
  if (!containsName(line, former)) return false
  const [first, second] = line.indexOf(former) < line.indexOf(name) ? [former, name] : [name, former]
  const between = line.slice(line.indexOf(first) + first.length, line.indexOf(second))
  // With the new name first, only wording such as "Pier Nine, formerly Harbor Relaunch" passes.
  if (first === name) return NEW_NAME_FIRST.test(between)
  // "Harbor Relaunch is done, and the next one is called Pier Nine"
  return !NEW_NAME_FIRST.test(line) && clausesOf(between).filter(({ length }) => length > 2).length < 2
}
