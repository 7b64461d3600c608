import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { parseLlmJson } from '../../../common/model-json.ts'
import { isRecord } from '../../../common/values.ts'
import { attributeText, outgoingLinks, ownerProfileBlock } from '../model/vault-digest.ts'

export function buildVaultPrunePrompt(store: VaultStore): string {
  const linksOf = outgoingLinks(store, () => '?')
  const entries = Object.values(store.entities).map(
    ({ id, name, kind, attributes: { role, ...others }, meetingIds }) =>
      [
        `- ${name} (${kind})`,
        role && `— ${role}`,
        attributeText(others) && `— ${attributeText(others)}`,
        linksOf(id) && `[${linksOf(id)}]`,
        meetingIds.length > 0 ? `{from ${meetingIds.length} meeting(s)}` : '{no meeting provenance}',
      ]
        .filter(Boolean)
        .join(' '),
  )
  return [
    `You prune a personal CRM (the "Vault") down to only the people and organisations of this user's professional world.`,
    ownerProfileBlock(store.profile),
    '',
    'KEEP: the user, their own company and projects, their clients, colleagues and partners, and the people they personally work with or meet.',
    'REMOVE:',
    '- TEST / DEMO DATA: obviously invented placeholder people and demo companies ("John Doe", "Test User", "Example Corp"), and entries whose only context is a test recording. These are the highest-priority removals.',
    '- NON-ENTITIES: tasks, tools, product names and generic words filed as a person.',
    '- PASSING MENTIONS: public companies, competitors, news outlets and anyone only mentioned as an example, without a working relationship.',
    '- DUPLICATES: obvious duplicates of a kept entry; keep the more complete one.',
    'Be conservative with plausible real people (keep them when unsure) and aggressive with test data and non-entities.',
    '',
    'Current entries:',
    ...entries,
    '',
    'Return ONLY JSON: {"remove":[{"name":"the exact name as written above","reason":"a short reason"}]}, or {"remove":[]} when nothing should go.',
  ].join('\n')
}

export function parsePruneReply(reply: string): Array<{ name: string; reason: string }> {
  const remove = parseLlmJson(reply)?.remove
  return (Array.isArray(remove) ? remove : []).flatMap((entry: unknown) => {
    if (typeof entry === 'string') return [{ name: entry, reason: '' }]
    return isRecord(entry) && typeof entry.name === 'string'
      ? [{ name: entry.name, reason: String(entry.reason ?? '') }]
      : []
  })
}
