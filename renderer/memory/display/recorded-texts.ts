/*
 * Turns vault operations into short texts that tell the user what was saved. Details are gathered
 * by subject, in the order in which subjects first appear, and joined as "name: detail, detail". A
 * second function shortens such a list to its first three texts and a count of the rest.
 */
import { canonicalRelationType } from '../../../common/identity/relations.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { Translate } from '../../texts/language.tsx'
import { relationLabelText } from './texts.ts'

/** A text for each person or organisation, with what is recorded of them. */
export function recordedTexts(ops: readonly VaultOp[], t: Translate): string[] {
  const subjects = new Map<string, Set<string>>()
  const record = (subject: string, ...details: unknown[]) => {
    const name = subject.toLowerCase() === 'self' ? t('vault.you') : subject
    // The final full stop goes before the detail enters the set, so "Engineer" and "Engineer."
    // count once. A subject without details is still recorded, and shows as its name alone.
    const known = subjects.get(name) ?? new Set()
    for (const detail of details) if (detail) known.add(String(detail).replace(/[.。]$/, ''))
    subjects.set(name, known)
  }
  for (const op of ops) {
    if (op.op === 'upsertEntity') record(op.name, ...Object.values(op.attributes ?? {}))
    else if (op.op === 'setAttribute') record(op.entity, op.value)
    else if (op.op === 'setFact') record(op.subject, op.object)
    else if (op.op === 'addNote') record(op.entity, op.note)
    else if (op.op === 'renameEntity') record(`${op.entity} → ${op.name}`)
    else if (op.op === 'setProfile') {
      const { name, role, org, about } = op.profile
      // The description is used only when there is neither a role nor an organisation; otherwise
      // the last argument is false or empty and is skipped.
      record('self', name, role, org, !role && !org && about)
    } else if (op.op === 'addRelationship') {
      const other = op.to.toLowerCase() === 'self' ? t('vault.you') : op.to
      record(op.from, `${other} (${relationLabelText(canonicalRelationType(op.type), t).toLowerCase()})`)
    }
  }
  return [...subjects].map(([name, details]) => [name, [...details].join(', ')].filter(Boolean).join(': '))
}

const NAMED_CHANGES = 3

export function savedChangesText(changes: readonly string[], t: Translate): string {
  const summary = changes.slice(0, NAMED_CHANGES).join(' · ')
  // Five changes give 2 here; with three or fewer the number isn't positive and the shorter text
  // is used.
  const n = changes.length - NAMED_CHANGES
  return t(n > 0 ? 'vault.savedToVaultMore' : 'vault.savedToVault', { summary, n })
}
