import { fieldsOf, parseJson } from '../../../common/values.ts'
import { canonicalJson } from './canonical-json.ts'
import { instant, type Payload, partOf, SYNC_KINDS } from './kinds.ts'
import { isStronger, newsSince, type Stamp, type Stamps, stampOf, strongest } from './stamps.ts'

/** Null for a deleted record. */
export interface Version {
  payload: Payload | null
  stamps: Stamps
}

export interface Merged extends Version {
  /** The remote version lacks something: these parts, or the deletion. */
  isAhead: boolean
  ahead: string[]
  /** The parts of each version that it had changed, and that the other one's beat. */
  lost: { local: string[]; remote: string[] }
}

/**
 * Unites two versions of a record part by part. `sharedAt` is the time of the last version that both were made from,
 * and `isLocalLater` decides about what has no stamp.
 */
export function mergeRecord(
  kind: string,
  local: Version,
  remote: Version,
  { sharedAt, isLocalLater }: { sharedAt: string; isLocalLater: boolean },
): Merged {
  const isOurs = (ours: Stamp, theirs: Stamp) =>
    isStronger(ours, theirs) || (isLocalLater && !isStronger(theirs, ours))
  const lost: Merged['lost'] = { local: [], remote: [] }
  if (!local.payload || !remote.payload) {
    const isLocal = isOurs(strongest(Object.values(local.stamps)), strongest(Object.values(remote.stamps)))
    const [winner, loser] = isLocal ? [local, remote] : [remote, local]
    const changedIn = ({ stamps }: Version) =>
      Object.keys(stamps).filter(part => newsSince(strongest([stamps[part]])) > sharedAt)
    if (loser.payload) lost[isLocal ? 'remote' : 'local'] = changedIn(loser)
    const isAhead = isLocal && local.payload !== remote.payload
    return { ...winner, isAhead, ahead: isAhead ? changedIn(local) : [], lost }
  }

  const isNews = (stamp: Stamp) => newsSince(stamp) > sharedAt || !sharedAt
  const [mine, other] = [fieldsIn(kind, local.payload), fieldsIn(kind, remote.payload)]
  const merged: Payload = { ...mine, ...other }
  const stamps: Stamps = {}
  const ahead: string[] = []
  let isMixed = false
  const parts = Map.groupBy(Object.keys(merged), field => partOf(kind, field))
  for (const [part, fields] of parts) {
    const [ours, theirs] = [stampOf(local.stamps, part), stampOf(remote.stamps, part)]
    const isSame = fields.every(field => canonicalJson(mine[field]) === canonicalJson(other[field]))
    const isLocal = isOurs(ours, theirs)
    const stamp = isLocal ? ours : theirs
    if (stamp[0]) stamps[part] = stamp
    if (isSame || part === 'updated_at') continue
    if (isLocal) for (const field of fields) if (field in mine) merged[field] = mine[field]
    if (isLocal) ahead.push(part)
    else isMixed ||= isNews(theirs)
    if (isNews(isLocal ? theirs : ours)) lost[isLocal ? 'remote' : 'local'].push(part)
  }
  const isAhead = ahead.length > 0
  const [ownTime, otherTime] = [instant(mine.updated_at), instant(other.updated_at)]
  // by the time an editor tells whether it shows this version or one that it was made of
  if (isAhead && 'updated_at' in merged)
    merged.updated_at =
      isMixed || ownTime <= otherTime
        ? new Date(Math.max(ownTime, otherTime) + 1).toISOString()
        : mine.updated_at
  return { payload: payloadOf(kind, merged), stamps, isAhead, ahead, lost }
}

const JSON_KINDS = new Set(SYNC_KINDS.flatMap(({ kind, jsonColumn }) => (jsonColumn ? kind : [])))

/** Settings travel as one text. */
function fieldsIn(kind: string, payload: Payload): Payload {
  return JSON_KINDS.has(kind) ? fieldsOf(parseJson(String(payload.json))) : payload
}

function payloadOf(kind: string, fields: Payload): Payload {
  return JSON_KINDS.has(kind) ? { json: JSON.stringify(fields) } : fields
}
