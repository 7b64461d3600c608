import { hash } from 'node:crypto'
import { USER_STATED } from '../edits/stated.ts'

export function legacyId(prefix: 'mi' | 'rel' | 'note', key: string): string {
  return `${prefix}_legacy_${hash('sha1', key).slice(0, 16)}`
}

/** How a record is marked that comes from the identity store's side: every source but "meeting" is the user's own word. */
export function provenanceOf(source: string, inferredBy: 'migration' | 'extraction:legacy') {
  return source === 'meeting'
    ? ({ origin: 'ai_inferred', sticky: false, confidence: 0.7, createdBy: inferredBy } as const)
    : ({ ...USER_STATED, confidence: 0.95, createdBy: source === 'chat' ? 'chat' : 'user' } as const)
}
