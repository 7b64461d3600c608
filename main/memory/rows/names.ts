import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MemoryLanguage } from '../../../common/memory/records.ts'
import { defaultSpeakerLabel } from '../../../common/speakers/speaker-labels.ts'
import type { MemoryDb } from '../db/memory-db.ts'

/** Display names for entity ids and placeholders. It caches, so make one for each request. */
export interface NameResolver {
  /** Of the interface. */
  readonly lang: MemoryLanguage
  /** Who has no name yet is called as in the stored texts, which are compared with it. */
  name(id: string | null | undefined): string
}

export function nameResolver(
  db: MemoryDb,
  ownerName: string | null,
  lang: MemoryLanguage = 'en',
): NameResolver {
  const known = new Map<string, string>()
  const you = lang === 'ja' ? 'あなた' : 'You'
  return {
    lang,
    name(id) {
      if (!id) return ''
      const name = known.get(id) ?? (id === SELF_ID ? ownerName || entityName(db, id) || you : nameOf(db, id))
      known.set(id, name)
      return name
    },
  }
}

function nameOf(db: MemoryDb, id: string): string {
  if (id.startsWith('speaker:')) return speakerName(db, id)
  const unsettled = /^(?:ambiguous|name):(.*)$/s.exec(id)
  return unsettled?.[1] ?? entityName(db, id) ?? id.replace(/^[a-z]+:/, '').replaceAll('-', ' ')
}

function entityName(db: MemoryDb, id: string): string | undefined {
  return db.scalar<string>('SELECT name FROM entity_index WHERE id = ?', id)
}

/** "speaker:", the meeting id (which may hold colons), ":" and the speaker's number. */
function speakerName(db: MemoryDb, id: string): string {
  const pieces = id.split(':')
  const speakerId = Number(pieces.at(-1))
  if (!Number.isFinite(speakerId)) return 'Speaker ?'
  const label = db.scalar<string>(
    'SELECT label FROM meeting_speakers WHERE meeting_id = ? AND speaker_id = ?',
    pieces.slice(1, -1).join(':'),
    speakerId,
  )
  return label || defaultSpeakerLabel(speakerId)
}
