import type { PartVersions } from '../../../common/meeting.ts'

/** So many earlier versions of a part are remembered. */
const REMEMBERED = 30
/** At the end of a list it stands for all versions that were before the others. */
export const EARLIER = 0
const EVERY_PART = '*'

/** When parts were changed since the last push. */
export type PartChanges = Readonly<Record<string, number>>

export function versionsOf(versions: PartVersions, part: string): number[] {
  return versions[part] ?? versions[EVERY_PART] ?? []
}

/** The versions that a meeting has once these changes are part of it. */
export function withChanges(versions: PartVersions, changes: PartChanges = {}): PartVersions {
  const parts = new Set([EVERY_PART, ...Object.keys(versions), ...Object.keys(changes)])
  return Object.fromEntries(
    [...parts].map(part => {
      const earlier = versionsOf(versions, part)
      const times = [changes[part], changes[EVERY_PART]].filter(time => time !== undefined)
      const latest = Math.max(...times)
      // a change that was sent while the next one was made is still noted
      const isNew = times.length > 0 && latest > Math.max(0, ...earlier)
      return [part, isNew ? joined([latest], earlier) : earlier]
    }),
  )
}

type Winner = 'same' | 'local' | 'remote'

export interface PartOutcome {
  winner: Winner
  /** Neither version was made on the other one. */
  isConflict: boolean
  versions: number[]
}

/** A version beats every one that it was made on, whatever the clocks say. Otherwise the later one wins. */
export function comparePart(local: number[], remote: number[], isLocalSent = true): PartOutcome {
  const [ours = 0, theirs = 0] = [local[0], remote[0]]
  if (ours === theirs) return { winner: 'same', isConflict: false, versions: remote }
  // nobody can have seen what wasn't sent, unless only the answer got lost
  if (isLocalSent ? isMadeOn(remote, ours) : remote.includes(ours))
    return { winner: 'remote', isConflict: false, versions: remote }
  if (isMadeOn(local, theirs)) return { winner: 'local', isConflict: false, versions: local }
  return ours > theirs
    ? { winner: 'local', isConflict: true, versions: joined(local, remote) }
    : { winner: 'remote', isConflict: true, versions: joined(remote, local) }
}

/** For content that was made of several versions. */
export function withOneMore(versions: number[]): number[] {
  return joined([Math.max(...versions) + Math.random()], versions)
}

function isMadeOn(versions: number[], earlier: number): boolean {
  if (earlier === EARLIER || versions.includes(earlier)) return versions.length > 0
  return versions.at(-1) === EARLIER && earlier < (versions.at(-2) ?? 0)
}

/** The winner stays first, also when it bears an earlier time than what it was made on. */
function joined([latest = 0, ...rest]: number[], others: number[]): number[] {
  const earlier = [...new Set([...rest, ...others])].filter(time => time !== latest).sort((a, b) => b - a)
  const all = [latest, ...earlier]
  return all.length > REMEMBERED ? [...all.slice(0, REMEMBERED - 1), EARLIER] : all
}
