/*
 * Writes the system and user prompts for the three model calls of a research run: planning the
 * search, reading passages into claims, and writing the answer. The system part holds the rules
 * and the expected form of the reply, the user part the question and the data. All three take the
 * meeting in whose chat the question was asked, and their wording depends on whether that meeting
 * can be read. Keys such as [S3] tie the steps together: passages carry them, claims repeat them
 * and the answer cites them.
 */
import type { MemoryItem } from '../../../../common/memory/records.ts'
import type { Passage, QueryIntent } from '../../../../common/memory/search.ts'
import { dataGuardSentence, neutralizeQuoted } from '../../../ai/data-block.ts'
import { dayOf } from '../../db/times.ts'
import { buildCoverageBlock, memoryItemLines, oneLine, passagesBlock } from '../../prompts/evidence-blocks.ts'
import { selfSpeakerLabel } from '../../prompts/self-references.ts'
import type { ResearchClaim } from './claims.ts'
import type { Evidence } from './gather.ts'
import { RESEARCH_INTENTS } from './plan.ts'

interface Prompt {
  system: string
  user: string
}

/** The meeting in whose chat the question was asked. */
export interface ResearchAnchor {
  id: string
  title: string
  date: string | null
  live: boolean
  /** It is in the memory and not excluded. */
  indexed: boolean
  /** What was said so far, while it isn't in the memory. */
  lines: readonly string[]
}

/**
 * Either source will do: passages from the memory, or the lines handed over with the question. The
 * prompts promise to cover the current meeting only when this holds.
 */
const isReadable = ({ indexed, lines }: ResearchAnchor) => indexed || lines.length > 0

/** A promise that a later meeting shows kept, though the user has not marked it done. */
export interface DeliveredCommitment {
  item: MemoryItem
  /**
   * Without a key, the prompt names just "a later meeting" and leaves out the date and the quote,
   * as there is nothing to cite.
   */
  key: string | null
  date: string | null
  quote: string | null
}

/**
 * The picked fields come straight from the gathered evidence, except that the run replaces
 * `coverage` and `status` after reading, so that parts which could not be read show up in the
 * answer.
 */
export interface SynthesisInput
  extends Pick<Evidence, 'coverage' | 'status' | 'timeRange' | 'items' | 'delivered'> {
  question: string
  intent: QueryIntent
  shape: string | null
  today: string
  claims: readonly ResearchClaim[]
  ownerName: string | null
  anchor: ResearchAnchor | null
}

const currentMeetingRule =
  'The question was asked in the chat of the CURRENT MEETING: "This meeting", "this call", "here", "today", "this" and a question that names no meeting all mean the CURRENT MEETING.'

/**
 * Drops false and null, so a caller can write `condition && text`. An empty string is kept on
 * purpose: it makes the blank line before the passages in the reading prompt.
 */
const lines = (...parts: Array<string | false | null>) =>
  parts.filter(part => typeof part === 'string').join('\n')

/**
 * Puts the line together from optional pieces and drops the empty ones. A recorded meeting with a
 * title and a date gives: CURRENT MEETING (...): "Title" on <day>. The note about recording
 * appears only for a live meeting that can be read; one that can't be read gets the other note,
 * live or not.
 */
function currentMeetingLine(anchor: ResearchAnchor): string {
  const { title, date, live } = anchor
  // The title is put on one line and cut to 160 characters, since a line break in it would split
  // this line of the prompt.
  const name = oneLine(title).slice(0, 160)
  return [
    "CURRENT MEETING (the question was asked in this meeting's chat):",
    name ? `"${name}"` : 'the meeting the user has open',
    date && /^\d{4}-\d{2}-\d{2}/.test(date) && `on ${dayOf(date)}`,
    isReadable(anchor)
      ? live && '(still being recorded, so only its earlier part can be read)'
      : '(what was said in it is not searchable yet: only earlier meetings are)',
  ]
    .filter(Boolean)
    .join(' ')
}

export function buildResearchPlanPrompt(
  question: string,
  today: string,
  knownNames: readonly string[],
  anchor: ResearchAnchor | null,
): Prompt {
  // These keys are the ones `parseResearchPlan` reads, so a renamed key must change in both
  // places. The intents come from the same list that the parser checks against, which keeps the
  // offer and the check in step.
  const template = {
    title: 'a short title, at most 8 words, in the language of the question',
    subqueries: [{ en: 'search words in English', ja: 'the same in Japanese' }],
    phrases: ['exact words that must appear'],
    entities: ['people, companies or projects named'],
    time: { from: 'YYYY-MM-DD or null', to: 'YYYY-MM-DD or null' },
    intent: RESEARCH_INTENTS.join('|'),
    shape: 'one line on what the answer should contain',
  }
  // The limit of four subqueries matches the cut in `parseResearchPlan`. With an anchor, the model
  // is told to give no time range for that meeting and to aim the subqueries at related earlier
  // ones. Only the first 80 known names are sent, in the order the caller gives them.
  return {
    system: lines(
      "You plan a search over a person's meeting history. Return ONLY JSON:",
      JSON.stringify(template),
      'At most 4 subqueries. Give a time range only when the question names a period, and widen fuzzy periods generously. Never answer the question.',
      anchor &&
        `${currentMeetingRule} ${isReadable(anchor) ? 'Its passages are read in any case, so give no time range for it; the' : 'It cannot be searched yet, so give no time range for it; the'} subqueries should find related earlier meetings (the same people, the same topics).`,
    ),
    user: lines(
      `TODAY: ${today}`,
      anchor && currentMeetingLine(anchor),
      knownNames.length > 0 && `KNOWN NAMES: ${knownNames.slice(0, 80).join(', ')}`,
      `QUESTION: ${question}`,
    ),
  }
}

export function buildResearchReadPrompt(
  question: string,
  passages: readonly Passage[],
  ownerName: string | null,
  anchor: ResearchAnchor | null,
): Prompt {
  // One sample claim shows the model the form of each entry; its key and its quote are what later
  // let the answer point back to a passage.
  const claim = {
    claim: 'one sentence: who said or agreed what, with exact numbers',
    keys: ['S3'],
    speaker: 'label',
    date: 'YYYY-MM-DD',
    stance: 'for|against|neutral or a short word',
    quote: 'verbatim words from the passage, at most 200 characters',
  }
  // An empty `claims` list is asked for when nothing fits, because the run counts a reply without
  // readable JSON as a failed part, not as a part without findings.
  return {
    system: lines(
      'You read meeting passages and pull out every claim that helps answer the question. Return ONLY JSON:',
      JSON.stringify({ claims: [claim] }),
      dataGuardSentence,
      'Use only the passage keys given. Attribute each claim to the speaker label on that line. Return {"claims":[]} when nothing is relevant.',
      `Lines labelled "${selfSpeakerLabel(ownerName)}" are the user: write "the user" in claims, never "Me".`,
      'A passage showing that something promised earlier was delivered, received or thanked for gives a claim of its own.',
      anchor && currentMeetingRule,
    ),
    user: lines(
      `QUESTION: ${question}`,
      anchor && currentMeetingLine(anchor),
      '',
      passagesBlock(passages, ownerName),
    ),
  }
}

export function buildResearchSynthesisPrompt(input: SynthesisInput): Prompt {
  const { anchor, delivered } = input
  // These rules refer to the blocks below by name, such as COVERAGE, DELIVERED and CURRENT
  // MEETING, so a renamed heading needs a change here too. The rule on DELIVERED stays even when
  // that block is left out for lack of entries. Memory items carry no key, hence the rule that
  // only claims are cited.
  return {
    system: lines(
      "You write the final answer to a research question over the user's meeting history.",
      dataGuardSentence,
      '- Use only the claims and memory items below. Every factual sentence cites its keys, like [S3]. Never invent a key, a date, a number or a quote.',
      '- Memory items are background only and have no citable key: cite only the [S#] keys of the claims.',
      '- Order by date when the question is about history or change. Name who said what and when. A summary covers every decision in the claims, each with its key.',
      '- For an open issue, say when and by whom it was first raised, with that key, then its latest state with its key.',
      '- A period named in the question ("last spring", "three months ago", "去年の秋", "半年前") is approximate: use claims within about two months of it, with their dates, and never answer "nothing in that period" when a matching claim is that close.',
      '- When the claims show that someone other than the person the question names said or promised it, say so plainly and answer with what was actually said, and by whom.',
      `- The user is ${input.ownerName || 'the person asking'}. Claims about "the user" or the self speaker are about the person asking: write "you" (in Japanese "あなた", or leave the subject out), never "Me".`,
      '- A commitment that a claim or a memory item shows was delivered, received or thanked for is done: never list it as open or overdue.',
      `- Every promise in the DELIVERED block is done: a later meeting shows it was delivered and only the user's "Mark done" is missing. Mention it only as done, citing the key the block gives, even when a claim says only that it was promised; never as open, overdue, possibly open or something to check.`,
      '- When the coverage block says that the search was incomplete or that nothing was found, include one line that starts with "What I could not find:" and says what is missing.',
      anchor &&
        `- ${currentMeetingRule} ${isReadable(anchor) ? 'Answer about that meeting first, then add' : 'It cannot be searched yet. Say so in a few words when the question is about it, and answer with'} what related earlier meetings show, each with its date, naming the meeting by its title or date.`,
      '- Start with the answer itself. Never comment on the question or its wording, and never say that it does not name a meeting, a person or a period. Answer a broad question for the most relevant meetings.',
      '- Answer in the language of the question, in Markdown, in at most about 400 words, without preamble.',
    ),
    user: lines(
      `TODAY: ${input.today}`,
      `QUESTION: ${input.question}`,
      anchor && currentMeetingLine(anchor),
      `INTENT: ${input.intent}${input.shape ? `; the answer should contain: ${input.shape}` : ''}`,
      '\n=== COVERAGE ===',
      buildCoverageBlock(input.coverage, input.status, input.timeRange),
      '\n=== CLAIMS (from passages) ===',
      input.claims.map(claimLine).join('\n') || '(no claims found)',
      '\n=== MEMORY ITEMS ===',
      memoryItemLines(input.items),
      delivered.length > 0 &&
        `\n=== DELIVERED (done, waiting for the user to mark them done) ===\n${delivered.map(deliveredLine).join('\n')}`,
    ),
  }
}

/**
 * Gives one line such as: - claim text [S3][S7] (date) speaker: label quote: "words". Missing
 * parts vanish with their labels.
 */
function claimLine({ claim, keys, date, speaker, quote }: ResearchClaim): string {
  const parts = [
    `- ${claim}`,
    keys.map(key => `[${key}]`).join(''),
    date && `(${date})`,
    speaker && `speaker: ${speaker}`,
    quote && `quote: "${quote}"`,
  ]
  // Applied to the joined line, so that claim, speaker and quote are all covered before they go
  // back into a prompt as data.
  return neutralizeQuoted(parts.filter(Boolean).join(' '))
}

function deliveredLine({ item, key, date, quote }: DeliveredCommitment): string {
  // The day of the promise is taken from the item's first piece of evidence; without one, the
  // bracket is left out.
  const promised = item.evidence[0]?.meetingDate
  // With a key but no date, the text says "the meeting of a later date", so the key can still be
  // cited.
  const source = key
    ? `the meeting of ${date ? dayOf(date) : 'a later date'} [${key}]${quote ? `: "${quote}"` : ''}`
    : 'a later meeting'
  return neutralizeQuoted(
    `- ${item.subjectName}: ${item.statement}${promised ? ` (promised ${dayOf(promised)})` : ''}; delivered according to ${source}`,
  )
}
