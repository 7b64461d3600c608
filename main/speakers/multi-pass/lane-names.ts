/*
 * Gives each transcribed line the name of its speaker and builds the transcription from the names.
 * `assignLaneNames` reads what the language model wrote, `joinUnnamedLanes` can then carry names
 * from one chunk to another, and `buildUltraResult` turns names into speaker ids. The list of
 * names runs parallel to the lines throughout. A name is the identity: lines with equal names
 * become one speaker, so made-up names must not clash.
 */
import { randomUUID } from 'node:crypto'
import type { StoredLine } from '../../../common/meeting.ts'
import type { RosterEntry, Transcription } from '../../../common/speakers/diarization.ts'
import { isGenericSpeakerLabel } from '../../../common/speakers/speaker-labels.ts'
import { fieldsOf, isRecord } from '../../../common/values.ts'
import { recordsIn } from '../batch/backend-requests.ts'
import { earlierSpeakers } from '../lines/merge-chunk-speakers.ts'
import { keyWithLargestTotal } from '../ranking.ts'
import { duration } from '../segments/segment.ts'
import { chunkOfLane, type EngineLine } from './engines.ts'

/** As a language model wrote them, so nothing about their shape is certain. */
interface Attribution {
  lanes?: unknown
  turnOverrides?: unknown
  issues?: unknown
}

/** The name of each line's speaker. Corrections may move a line to a known name, but never introduce one. */
export function assignLaneNames(
  lines: readonly EngineLine[],
  { lanes, turnOverrides, issues }: Attribution,
  roster: readonly RosterEntry[],
): string[] {
  const laneNames = new Map<string, string>()
  for (const [lane, entry] of Array.isArray(lanes)
    ? recordsIn(lanes).map(each => [String(each.lane), each] as const)
    : Object.entries(fieldsOf(lanes))) {
    // An entry may be a record with a name or the bare name; a lane without a usable one is
    // numbered below.
    const name = isRecord(entry) ? entry.name : entry
    if (typeof name === 'string' && tellsWho(name)) laneNames.set(lane, name.trim())
  }
  const known = () => new Set([...laneNames.values(), ...roster.map(({ name }) => name)])
  // Numbering goes on after the highest known "Speaker N", at least 1, so the first stranger is
  // "Speaker 2" or, beside a known "Speaker 4", "Speaker 5".
  let lastNumber = Math.max(1, ...[...known()].map(name => Number(/^Speaker (\d+)$/.exec(name)?.[1] ?? 0)))
  const names = lines.map(({ lane }) => {
    if (!laneNames.has(String(lane))) laneNames.set(String(lane), `Speaker ${++lastNumber}`)
    return laneNames.get(String(lane))!
  })

  // Asked again, so that the numbered names just given out may be used in corrections.
  const allowed = known()
  const mislabeled = recordsIn(issues)
    .filter(({ type }) => type === 'mislabeled')
    .map(({ index, suggestedName }) => ({ index, name: suggestedName }))
  // Issues come last and win over an override of the same line. An index that is unreadable or out
  // of range isn't `in names` and is skipped.
  for (const { index: written, name } of [...recordsIn(turnOverrides), ...mislabeled]) {
    const index = typeof written === 'string' ? Number.parseInt(written, 10) : written
    if (typeof index === 'number' && index in names && typeof name === 'string' && allowed.has(name))
      names[index] = name
  }
  return names
}

/** Two lanes called "Unknown" are hardly one person. */
const tellsWho = (name: string) =>
  /^\s*Speaker \d+\s*$/.test(name) || !(isGenericSpeakerLabel(name) || NOBODY.test(name.trim()))
const NOBODY =
  /^(?:un(?:known|named|identified)(?: (?:speaker|person|participant|voice))?|n\/a|none|null|[?？-]+|.{0,3}不明.{0,3}|話者|参加者)$/i

/** An unnamed lane takes the name of another chunk's, where both talk when one speaker of the `earlier` lines did. */
export function joinUnnamedLanes(
  lines: readonly EngineLine[],
  names: readonly string[],
  earlier: readonly StoredLine[],
): string[] {
  const lanes = [...new Set(lines.map(({ lane }) => lane))]
  const laneNames = lanes.map(lane =>
    keyWithLargestTotal(
      lines.flatMap((line, i) => (line.lane === lane ? [[names[i]!, duration(line)]] : [])),
    ),
  )
  const numbered = lines.map(({ lane, start, end }) => ({ speaker_id: lanes.indexOf(lane), start, end }))
  const before = earlierSpeakers(numbered, earlier, id => chunkOfLane(lanes[id]!))
  // If lanes "Speaker 2" and "Maya" both match one earlier speaker, both become "Maya"; without a
  // real name the first lane's serves for all.
  const joined = laneNames.map((name, id) => {
    if (!before.has(id)) return name
    const same = laneNames.filter((_, other) => before.get(other) === before.get(id))
    return same.find(each => !isGenericSpeakerLabel(each!)) ?? same[0]
  })
  // A line that a correction moved away from its lane's name keeps its own.
  return names.map((name, i) => {
    const id = numbered[i]!.speaker_id
    return name === laneNames[id] && isGenericSpeakerLabel(name) ? joined[id]! : name
  })
}

export function buildUltraResult(
  lines: readonly EngineLine[],
  names: readonly string[],
  ownerLane: EngineLine['lane'] | undefined,
  language = '',
): Transcription {
  // Ids follow the first appearance: [Maya, Speaker 2, Maya] gives 0, 1, 0.
  const labels = [...new Set(names)]
  return {
    speakers: labels.map((label, id) => ({ id, label })),
    utterances: lines.map((line, i) => ({
      id: randomUUID(),
      speaker_id: labels.indexOf(names[i]!),
      channel: ownerLane !== undefined && line.lane === ownerLane ? 0 : 1,
      text: line.text,
      start: line.start,
      end: line.end,
      language: line.language || language,
      confidence: line.confidence,
      is_final: true,
      words: [],
      isStandIn: line.isStandIn,
    })),
  }
}
