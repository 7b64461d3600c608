/*
 * Regroups notes that arrive by topic into buckets by kind. Bullets are first joined with their
 * sub-bullets into entries, each entry goes to the bucket of its first bullet's kind, and the
 * bucket's own function then splits it by owner, by topic or not at all. Those functions share one
 * grouping helper and differ in the key they give an entry.
 */
import type { NotesBullet, NotesSection } from '../../common/meeting.ts'
import type { TextKey } from '../texts/dictionary.ts'

/**
 * Exported because the panel leaves out the heading of a group with this key.
 */
export const UNGROUPED = '__ungrouped__'
const UNOWNED = '__unowned__'

interface GroupName {
  key: string
  label?: string
  ownerId?: number
}

interface NotesGroup extends GroupName {
  bullets: NotesBullet[]
}

/** A top-level bullet with its sub-bullets, which go wherever it goes. */
interface Entry {
  section: NotesSection
  /**
   * The tuple type promises at least one bullet, so `bullets[0]` needs no check.
   */
  bullets: [NotesBullet, ...NotesBullet[]]
}

/**
 * The order here is the order on screen. A kind listed in no bucket would vanish from the notes.
 */
const NOTES_BUCKETS: Array<{
  labelKey: TextKey
  kinds: Array<NotesBullet['kind']>
  group: (entries: Entry[]) => NotesGroup[]
}> = [
  { labelKey: 'notes.bucketDecisions', kinds: ['decision'], group: ungrouped },
  { labelKey: 'notes.bucketActions', kinds: ['action'], group: byOwner },
  { labelKey: 'notes.bucketQuestions', kinds: ['question'], group: ungrouped },
  { labelKey: 'notes.bucketPoints', kinds: ['point', 'number'], group: byTopic },
]

/** The notes by importance instead of by topic; empty buckets are left out. */
export function bucketNotes(
  sections: readonly NotesSection[],
): Array<{ labelKey: TextKey; groups: NotesGroup[] }> {
  const entries: Entry[] = []
  for (const section of sections) {
    for (const bullet of section.bullets) {
      // A sub-bullet with no entry before it becomes an entry of its own, so it isn't lost.
      const parent = bullet.depth === 1 ? entries.at(-1) : undefined
      if (parent) parent.bullets.push(bullet)
      else entries.push({ section, bullets: [bullet] })
    }
  }
  return NOTES_BUCKETS.flatMap(({ labelKey, kinds, group }) => {
    const taken = entries.filter(({ bullets }) => kinds.includes(bullets[0].kind))
    return taken.length > 0 ? { labelKey, groups: group(taken) } : []
  })
}

function groupNoteBullets(entries: Entry[], nameOf: (entry: Entry) => GroupName): NotesGroup[] {
  const groups = new Map<string, NotesGroup>()
  for (const entry of entries) {
    const name = nameOf(entry)
    // The first entry of a key supplies the label: owners "Ann" and "ann" share the key `name:ann`
    // and appear as "Ann". The map keeps groups in order of first appearance.
    const group = groups.get(name.key) ?? { ...name, bullets: [] }
    group.bullets.push(...entry.bullets)
    groups.set(name.key, group)
  }
  return [...groups.values()]
}

function ungrouped(entries: Entry[]): NotesGroup[] {
  return groupNoteBullets(entries, () => ({ key: UNGROUPED }))
}

function byOwner(entries: Entry[]): NotesGroup[] {
  // The prefixes keep speaker 2 (`id:2`) apart from an owner who is merely written "2" (`name:2`).
  const groups = groupNoteBullets(entries, ({ bullets: [{ ownerId, owner }] }) => {
    if (typeof ownerId === 'number') return { key: `id:${ownerId}`, ownerId }
    const label = owner?.trim()
    return label ? { key: `name:${label.toLowerCase()}`, label } : { key: UNOWNED }
  })
  // If nobody owns anything, a lone "unassigned" heading would say nothing.
  return groups.every(({ key }) => key === UNOWNED) ? ungrouped(entries) : groups
}

function byTopic(entries: Entry[]): NotesGroup[] {
  const groups = groupNoteBullets(entries, ({ section }) => {
    const label = section.title.trim()
    return label ? { key: `sec:${label.toLowerCase()}`, label } : { key: UNGROUPED }
  })
  // One titled topic, with or without untitled bullets beside it, isn't worth a heading; from two
  // on, the untitled ones form a group without one.
  return groups.filter(({ label }) => label).length < 2 ? ungrouped(entries) : groups
}
