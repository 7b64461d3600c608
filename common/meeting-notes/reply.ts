import type { MeetingSpeaker, NotesBullet } from '../meeting.ts'
import { matchActionOwner, notesSpeakerName } from './owners.ts'

export const NOTES_LIMITS = {
  OVERLAP_LINES: 3,
  UPDATE_MAX_TOKENS: 3000,
  FINAL_MAX_TOKENS: 6000,
  /** Only against replies that run away: a German sentence may well have 300. */
  MAX_BULLET_CHARS: 600,
  MAX_BULLETS_PER_TOPIC: 7,
  MAX_TITLE_WORDS: 8,
}
const MAX_HEADLINE_CHARS = 240

type ParsedBullet = Omit<NotesBullet, 'id' | 'at'>

interface NotesTopicEdit {
  /** The index of the topic that it rewrites; null for a new one. */
  replaces: number | null
  title: string
  bullets: ParsedBullet[]
  /** Topics that were merged into it. */
  removes?: number[]
  deleted?: true
}

export interface NotesReply {
  headline: string | null
  topics: NotesTopicEdit[]
  noChange: boolean
}

export function withoutCodeFences(reply: string): string {
  return reply.replace(/```[a-z]*\n?/gi, '')
}

export function squeezeSpaces(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

/** Ends with "…" where something is missing. */
export function clipAtWord(text: string, limit: number): string {
  const squeezed = squeezeSpaces(text)
  if (squeezed.length <= limit) return squeezed
  const cut = squeezed.slice(0, limit - 1)
  const space = cut.lastIndexOf(' ')
  return `${space > limit * 0.6 ? cut.slice(0, space) : cut}…`
}

/** Null when the reply is not in the form that the model was asked for. */
export function parseNotesReply(
  reply: string,
  speakers: readonly MeetingSpeaker[],
  selfName: string | null,
): NotesReply | null {
  const text = withoutCodeFences(reply).trim()
  if (/^\**NO CHANGE\.?\**$/i.test(text)) return { headline: null, topics: [], noChange: true }
  let headline: string | null = null
  const opened: NotesTopicEdit[] = []
  for (const line of text.split(/\r?\n/)) {
    const newHeadline = /^\s*(?:#{1,3}\s+)?(?:\*\*)?HEADLINE(?:\*\*)?\s*[:：](.*)$/i.exec(line)
    const heading = /^\s*(?:#{1,6}\s+(.*)|\*\*([^*]+)\*\*[:：]?\s*)$/.exec(line)
    const item = /^(\s*)(?:[-*•‣◦▪–]\s|・|\d{1,2}[.)]\s)\s*(.+)$/.exec(line)
    if (newHeadline)
      headline = clipAtWord(newHeadline[1]!.replaceAll('**', ''), MAX_HEADLINE_CHARS) || headline
    else if (heading) opened.push(parseHeading((heading[1] ?? heading[2]!).replaceAll('**', '').trim()))
    else if (item) {
      const bullet = parseNotesBullet(item[1]!, item[2]!, speakers, selfName)
      // short notes may have no topics below their headline
      if (headline && opened.length === 0) opened.push({ replaces: null, title: '', bullets: [] })
      const bullets = opened.at(-1)?.bullets
      // a long topic loses plain points, never what somebody decided, owes or asked
      const hasRoom = (bullets?.length ?? 0) < NOTES_LIMITS.MAX_BULLETS_PER_TOPIC
      if (bullet && (hasRoom || bullet.kind !== 'point')) bullets?.push(bullet)
    }
  }
  const topics = opened.filter(topic => topic.deleted || topic.bullets.length > 0)
  return topics.length > 0 || headline ? { headline, topics, noChange: false } : null
}

function parseHeading(heading: string): NotesTopicEdit {
  const edit = /^(S\d+(?:\s*[+＋]\s*S\d+)*)\s*[|｜]\s*(.*)$/i.exec(heading)
  if (!edit) return { replaces: null, title: cleanTitle(heading.replace(/^NEW\s*[|｜]/i, '')), bullets: [] }
  const [replaces, ...removes] = edit[1]!.match(/\d+/g)!.map(number => Number(number) - 1)
  return {
    replaces: replaces!,
    title: cleanTitle(edit[2]!),
    bullets: [],
    ...(removes.length > 0 && { removes }),
    ...(/^(?:DELETE|REMOVE)D?$/i.test(edit[2]!) && { deleted: true }),
  }
}

function cleanTitle(title: string): string {
  const words = squeezeSpaces(title.replace(/^[#\s]+/, '')).split(' ')
  return words
    .slice(0, NOTES_LIMITS.MAX_TITLE_WORDS)
    .join(' ')
    .replace(/[:：.。]$/, '')
}

const MAX_BULLET_END = 300
const CITATIONS =
  /(?:[[［【](?:lines?\s*|L|[#^])?(?:\d{1,5}\s*[,，、;–—〜~-]\s*)*\d{1,5}[\]］】]\s*(?:[,，、]\s*)?)+[.。]?$/i

const KIND = /^\[?(DECISION|QUESTION|ACTION(?: ITEM)?|決定(?:事項)?|質問|アクション)\]?/i
const KIND_OF: Record<string, NotesBullet['kind']> = {
  決定: 'decision',
  決定事項: 'decision',
  質問: 'question',
  アクション: 'action',
}
/** The colon of a time, "by 10:00", ends no name. */
const OWNER_END = /^([^:：]*?)[)）]?(?:：|:(?!\d)|(?<!\d):|\s[—–→-]\s)\s*/
/** "Anna to send it": a name has no words in small letters, but for "and" and "van". */
const MORE_THAN_NAMES = /\s(?!(?:and|und|et|y|e|van|von|de|der|da)\s)\p{Ll}/u

/** "ACTION @Anna: Send it" in its parts; null for a plain point. */
function takeMarker(text: string, names: readonly string[]) {
  const [word, written] = KIND.exec(text) ?? []
  if (!word || !written) return null
  const kind = KIND_OF[written] ?? (written.toLowerCase().split(' ')[0] as NotesBullet['kind'])
  const rest = text.slice(word.length)
  const toOwner = /^\s*[:：]?\s*(?:[(（]\s*[@＠]?|[@＠])/.exec(rest)?.[0]
  if (toOwner === undefined) {
    const end = /^\s*(?:[:：]|\s[—–]\s)\s*/.exec(rest)?.[0]
    return end === undefined ? null : { kind, owner: '', text: rest.slice(end.length) }
  }
  const owed = rest.slice(toOwner.length)
  const [ended, owner = ''] = OWNER_END.exec(owed) ?? []
  if (ended && !MORE_THAN_NAMES.test(owner)) return { kind, owner, text: owed.slice(ended.length) }
  const [name] = names
    .filter(each => owed.toLowerCase().startsWith(`${each.toLowerCase()} `))
    .sort((a, b) => b.length - a.length)
  return name ? { kind, owner: name, text: owed.slice(name.length).trim() } : null
}

function parseNotesBullet(
  indentation: string,
  written: string,
  speakers: readonly MeetingSpeaker[],
  selfName: string | null,
): ParsedBullet | null {
  const plain = written
    .replaceAll('**', '')
    .replace(/^\s*\[[ x]\]\s/i, '')
    .trim()
  // a model that repeats itself may write thousands of them
  const citations = CITATIONS.exec(plain.slice(-MAX_BULLET_END))?.[0] ?? ''
  const cite = citations.match(/\d+/)?.[0]
  const bare = plain.slice(0, plain.length - citations.length)
  const names = speakers.map(speaker => notesSpeakerName(speaker, selfName))
  const { kind, owner, text: said } = takeMarker(bare, names) ?? { kind: 'point', owner: '', text: bare }
  const text = clipAtWord(said, NOTES_LIMITS.MAX_BULLET_CHARS)
  if (!text) return null
  return {
    speakerId: null,
    kind,
    emoji: null,
    text,
    cite: cite ? Number(cite) : null,
    ...(indentation.replaceAll('\t', '  ').length >= 2 && { depth: 1 }),
    ...(kind === 'action' && matchActionOwner(owner, speakers, selfName)),
  }
}
