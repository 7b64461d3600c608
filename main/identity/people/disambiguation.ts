/*
 * Builds the question of which namesake in the Vault a speaker is, and reads the model's answer.
 * speakerSampleLines picks what the speaker said, disambiguationPrompt sets it beside the
 * candidates, and parseDisambiguationReply maps the reply back to one of the same candidates' ids.
 * The model call itself is left to the caller.
 */
import type { VaultEntity } from '../../../common/identity/vault-store.ts'
import { parseLlmJson, trimClip } from '../../../common/language-model/model-json.ts'
import type { StoredLine } from '../../../common/meeting.ts'
import { attributeText } from '../model/vault-digest.ts'

interface DisambiguationInput {
  label: string
  meetingTitle: string
  speakerLines: readonly string[]
  candidates: readonly VaultEntity[]
}

/**
 * Takes the first matching lines in the order given, not the longest or most telling; a speaker
 * without lines yields an empty list.
 */
export function speakerSampleLines(utterances: readonly StoredLine[], speakerId: number, most = 8): string[] {
  return utterances
    .filter(line => line.speaker_id === speakerId)
    .slice(0, most)
    .map(({ text }) => text)
}

/** Asks which of several people of one name a speaker of an imported meeting is. */
export function disambiguationPrompt({
  label,
  meetingTitle,
  speakerLines,
  candidates,
}: DisambiguationInput): string {
  return [
    `Two or more people in the user's Vault share the name "${label}".`,
    `A meeting titled "${meetingTitle}" was just imported. Decide which existing person this speaker is, or whether it is a new person who is not yet in the Vault.`,
    '',
    'What this speaker said:',
    ...speakerLines.map(line => `- ${line}`),
    '',
    'Candidate people in the Vault:',
    ...candidates.map(({ id, name, attributes, notes }, i) => {
      const details = attributeText(attributes)
      return `${i + 1}. id="${id}" name="${name}"${details && ` (${details})`}${notes && ` Notes: ${notes}`}`
    }),
    '',
    'Reply with ONLY a JSON object: {"entityId":"<the matching id>"} for a candidate, or {"entityId":"new"} for a different person with the same name. No prose.',
  ].join('\n')
}

/** One of the ids, "new", or null when the reply says neither. */
export function parseDisambiguationReply(reply: string, candidateIds: readonly string[]): string | null {
  // An exact candidate id in the JSON wins. Otherwise the raw reply is searched, first for the
  // word "new" in any case, then for an id: {"entityId":"new"} gives "new", and prose such as "It
  // is p1" gives p1 if that is a candidate.
  const chosen = trimClip(parseLlmJson(reply)?.entityId) ?? ''
  if (candidateIds.includes(chosen)) return chosen
  return /\bnew\b/i.test(reply) ? 'new' : (candidateIds.find(id => reply.includes(id)) ?? null)
}
