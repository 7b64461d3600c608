/*
 * Builds the system and user prompts for a short summary of one entity. The instructions go into
 * the system part; the name and the facts, fenced as data, go into the user part.
 */
import { dataBlock, dataGuardSentence } from '../../ai/data-block.ts'
import { type OwnerIdentity, selfIdentityLine } from './self-references.ts'

/** Raise it with every new wording: the stored summaries are then written again. */
export const entitySummaryPromptVersion = 2

export function buildEntitySummaryPrompt(
  name: string,
  kind: string,
  facts: readonly string[],
  identity: OwnerIdentity | null = null,
): { system: string; user: string } {
  const instruction = [
    `Write two to four plain sentences about this ${kind} for the user's own reference: who they are now, how the user knows them, and what is open.`,
    'Use only the facts given and never invent anything.',
    'The line starting with "Now" is their current role and employer.',
    'Facts marked former are history: mention them only as the past.',
    'Use no dashes. Write in the same language as most of the facts.',
  ].join(' ')
  // An empty identity line is dropped without leaving a blank line. Only the first sixty facts are
  // sent, so the caller's order decides which ones count.
  return {
    system: [instruction, selfIdentityLine(identity), dataGuardSentence].filter(Boolean).join('\n'),
    user: `${name}\n${dataBlock('memory', name, facts.slice(0, 60).join('\n'))}`,
  }
}
