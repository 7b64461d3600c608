/*
 * Gives the kinds of vault entry their texts, for a group and for a single entry, and draws the
 * round badge that stands for an entry.
 */
import { Building2, User, Wrench } from 'lucide-react'
import type { VaultEntity, VaultEntityKind } from '../../common/identity/vault-store.ts'
import { classNames } from '../kit/class-names.ts'
import layout from '../kit/layout.module.css'
import type { TextKey } from '../texts/dictionary.ts'

/**
 * The Record type demands a text for each kind, so a new kind fails to compile until it has one.
 */
const groupTexts: Record<VaultEntityKind, TextKey> = {
  person: 'vault.people',
  org: 'vault.organizations',
  project: 'memory.nav.projects',
  tool: 'vault.tools',
}
export const groupText = (kind: VaultEntityKind) => groupTexts[kind]

/** What a single entry is. */
export const kindTexts: Record<VaultEntityKind, TextKey> = {
  person: 'vault.kindPerson',
  org: 'vault.kindOrg',
  project: 'memory.live.project',
  tool: 'vault.kindTool',
}

/** A round badge with the initials, or with the icon of the entity's kind. */
export function EntityAvatar({
  entity: { name, kind },
  initials = true,
  className,
}: {
  entity: VaultEntity
  initials?: boolean
  className?: string
}) {
  // Projects share the person icon.
  const Icon = kind === 'org' ? Building2 : kind === 'tool' ? Wrench : User
  // Takes the first character of the first two words: "Ada King Lovelace" gives "AK". Spreading
  // the word keeps a character outside the basic plane whole. A blank name gives no letters, and
  // the icon steps in.
  const letters = (name.match(/\S+/g) ?? []).slice(0, 2).map(word => [...word][0])
  return (
    <span aria-hidden className={classNames(layout.avatar, className)}>
      {(initials && letters.join('').toUpperCase()) || <Icon size={16} strokeWidth={1.75} />}
    </span>
  )
}
