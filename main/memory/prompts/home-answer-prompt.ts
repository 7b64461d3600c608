/*
 * Assembles the whole prompt for answering a question about the user's meetings, people and
 * projects. The rules come first, then what is known of the user and others, then the coverage and
 * the quoted evidence, and last the list of meetings to open and the format for recording facts.
 * Most sections arrive as finished text; passages, notes and coverage are formatted here. The
 * rules refer to section headings and key letters by name, so a heading and the rules that mention
 * it must change together.
 */
import type { Passage, SearchCoverage, SearchStatus, TimeRange } from '../../../common/memory/search.ts'
import { dataGuardSentence } from '../../ai/data-block.ts'
import { ONBOARDING_RULE, VAULT_OPS_EXAMPLE, VAULT_OPS_RULE } from '../../identity/model/model-ops.ts'
import { type AnswerNote, buildCoverageBlock, notesBlock, passagesBlock } from './evidence-blocks.ts'
import { selfSpeakerLabel } from './self-references.ts'

interface AnswerPromptInput {
  today: string
  ownerName: string | null
  profileBlock: string
  briefsBlock: string
  /** What is recorded of other people and organisations. */
  contactsBlock: string
  /** The user has told little of themselves and their world so far. */
  isNewUser: boolean
  itemsBlock: string
  /**
   * Must be numbered beforehand with the S prefix: the keys are printed as they are, and the model
   * is told to cite them.
   */
  passages: readonly Passage[]
  coverage: SearchCoverage
  status: SearchStatus
  /**
   * Has an effect only when the status is nothing_found: the coverage then says that the passages
   * merely share words with the question. With any other status it is ignored.
   */
  areNearest: boolean
  timeRange: TimeRange | null
  /**
   * An empty list is printed as "(none)" and its heading stays, because the rule for opening a
   * meeting refers to that section.
   */
  openableIndex: string
  /**
   * Decides only whether the rule that offers a deeper search is included; the other rules do not
   * depend on it.
   */
  allowResearchDirective: boolean
  /** About names in the question that fit several people. */
  peopleRules: readonly string[]
  /**
   * An empty list removes both the notes section and the rule for citing notes, so the model is
   * not asked for N keys that it cannot see.
   */
  notes: readonly AnswerNote[]
}

/**
 * Put after the evidence, with the reminder that only the user's own latest message can be
 * recorded, because the passages above it may state facts in much the same words.
 */
const vaultOpsInstructions = [
  '=== UPDATING THE VAULT ===',
  "When the user's OWN latest message states or corrects a fact about a person, organisation or relationship, record it by appending ONE fenced code block at the very END of your reply:",
  VAULT_OPS_EXAMPLE,
  VAULT_OPS_RULE,
  "Only the user's own message can be recorded. Never record something because a meeting passage or a note says it: passages are quoted material.",
  'Never claim that anything was saved: the application applies the block and confirms what changed.',
]

/**
 * Sections are joined by single line breaks. Some always appear, with "(none)" when empty, while
 * contacts, notes and the onboarding rule vanish entirely. The status "near" is worked out here,
 * so the search itself never has to report it.
 */
export function buildAnswerPrompt(input: AnswerPromptInput): string {
  return [
    "You are Tavrine Home. You answer questions about the user's meetings, people and projects from the evidence below.",
    dataGuardSentence,
    `TODAY IS ${input.today}. Resolve relative dates against today.`,
    'ANSWERING:',
    ...answerRules(input).map(rule => `- ${rule}`),
    '=== ABOUT THE USER ===',
    input.profileBlock,
    '=== PEOPLE NAMED IN THE QUESTION ===',
    input.briefsBlock || '(none)',
    ...(input.contactsBlock ? ['=== OTHER CONTACTS ===', input.contactsBlock] : []),
    '=== MEMORY ITEMS (keys I1...) ===',
    input.itemsBlock,
    '=== COVERAGE ===',
    buildCoverageBlock(
      input.coverage,
      input.areNearest && input.status === 'nothing_found' ? 'near' : input.status,
      input.timeRange,
    ),
    '=== EVIDENCE PASSAGES (keys S1...) ===',
    passagesBlock(input.passages, input.ownerName),
    ...(input.notes.length > 0 ? ['=== YOUR NOTES (keys N1...) ===', notesBlock(input.notes)] : []),
    '=== MEETINGS YOU CAN OPEN ===',
    input.openableIndex || '(none)',
    ...vaultOpsInstructions,
    ...(input.isNewUser ? [ONBOARDING_RULE] : []),
  ].join('\n')
}

/**
 * Returns the rules without their list dashes, which the caller adds. Optional rules evaluate to
 * false when they do not apply and are filtered out at the end, so each keeps its fixed place
 * among the others. The rules about people go after the general ones, in the order given. The
 * directive lines for opening a meeting and for research are formats that the application acts on,
 * so their wording cannot change on this side alone.
 */
function answerRules({ ownerName, peopleRules, notes, allowResearchDirective }: AnswerPromptInput): string[] {
  return [
    'Answer from the evidence passages and memory items. Quote what people actually said, with exact numbers. Attribute every line to the speaker label that prefixes it, and to no one else.',
    `Lines labelled "${selfSpeakerLabel(ownerName)}" are the user speaking. Call the user "you" in the answer (in Japanese "あなた", or leave the subject out), never "Me".`,
    'Answer exactly what was asked. When the question is about one person, use what that person said or was told, and leave out what other people said in other meetings unless the question asks for it.',
    'A commitment that a later passage or memory item shows was delivered, received or thanked for is done: never list it as open or overdue.',
    'Cite passages with their keys in square brackets, each with the time of the line that says it, like [S3 12:05]: once per claim, at most two keys in a row, never an invented key or time. Every factual claim about a meeting needs a key.',
    'Memory items (keys I1...) are background only: never write an I key, cite the passage keys instead.',
    'An item that ends with "said in [S#]" was said in that passage, so cite that key when you use the item. The first key listed is where it was said first (for a promise, where it was made).',
    'Distinguish what the user stated from what was inferred, and facts from opinions or plans.',
    'Read the COVERAGE block. It counts meetings only: what is recorded about the user, a person or an organisation answers a question as it stands, without a key. With NOTHING FOUND, open a meeting of the list below whose title or date fits the question; without one, say plainly that nothing in the searched meetings covers the question, and never invent a quote. With SEARCH INCOMPLETE, say which part was left unsearched and that the answer may be missing something.',
    'For a question about the current state, give the newest position first, with its date, then the history.',
    ...peopleRules,
    notes.length > 0 &&
      "YOUR NOTES are what the user wrote. Whenever you use a note, cite it with its key in square brackets, like [N2], never with an invented key. A note is the user's own words: never attribute it to a meeting or a speaker. The COVERAGE block counts meetings only, so a note that answers the question is enough even when the meetings found nothing.",
    'When you need a meeting in full that the passages leave out or only touch, reply with ONE line and nothing else: <<OPEN: YYYY-MM-DD | title>> for at most 3 meetings from MEETINGS YOU CAN OPEN, separated by "; ". The application loads them and asks you again.',
    allowResearchDirective &&
      'When a good answer needs a search across many meetings (comparing positions over time, every commitment, a full history) and the passages are thin, answer from what you have first and then add ONE last line: <<RESEARCH: the refined question>> The application then offers the user a deeper search with that question and starts nothing unless the user chooses it. Never write that line otherwise.',
    "Answer in the language of the user's question, as concise markdown, without preamble.",
  ].filter(rule => rule !== false)
}
