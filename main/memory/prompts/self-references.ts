/*
 * Decides which names stand for the user and rewrites them to the second person, in English and
 * Japanese. An identity is built once from the display name and the aliases that are distinctive
 * enough; the other functions take it, or its null, and describe it, key it or replace its names
 * in a text. Replacement works name by name, and English verbs are corrected afterwards.
 */
import { isOwnLabel } from '../../../common/speakers/speaker-labels.ts'
import { escapeRegExp } from '../../../common/values.ts'

/** The user as prompts know them. */
export interface OwnerIdentity {
  name: string
  aliases: string[]
}

/**
 * Such a word would match far too much as a name, so it is refused both as the name and as an
 * alias.
 */
const selfReferenceWords = new Set(['me', 'myself', 'you', 'あなた', '自分'])
const japaneseCharPattern = /[\u3040-\u30ff\u3400-\u9fff\uff66-\uff9f]/
const HONORIFIC = '(?:さん|様|氏)?'
/**
 * Japanese characters are not included, so a Latin name directly followed by の or さん still counts
 * as a whole name.
 */
const NAME_CHARACTER = '[\\p{Script=Latin}\\p{N}]'
/** As in Kim Min-ji, Jean-Luc and Ana de la Cruz */
const FURTHER_NAME =
  "-\\p{L}|(?: (?:de|da|do|dos|del|la|bin|al|v[ao]n(?: de[rn])?))* (?!I(?!\\p{L})|\\p{L}+day(?!\\p{L}))\\p{Lu}[\\p{Ll}.'’]"
const TITLE = '(?:M(?:rs?|s|iss)|Dr|Herr|Frau|Señora?)\\.? '
const SECOND_PERSON: Record<string, string> = { is: 'are', was: 'were', has: 'have', does: 'do' }

export function selfSpeakerLabel(name: string | null | undefined): string {
  return name?.trim() ? `${name.trim()} (the user)` : 'The user'
}

/** Names the user in the transcript lines that are labelled "Me", in either language. */
export function labelSelfLines(text: string, name: string | null | undefined): string {
  const label = selfSpeakerLabel(name)
  // "[00:01] Me:" becomes "[00:01] Ana Silva (the user):". Lines without a bracketed stamp stay as
  // they are.
  return text.replace(/^(\[[^\]\n]*\]\s+)([^:\n]+):/gm, (line, stamp, speaker) =>
    isOwnLabel(speaker) ? `${stamp}${label}:` : line,
  )
}

/** A single first name could be anybody's, so it never stands for the user. */
function isUsableAlias(alias: string, name: string): boolean {
  const lower = alias.trim().toLowerCase()
  if (!lower || lower === name.trim().toLowerCase() || selfReferenceWords.has(lower)) return false
  // Japanese names have no space to show that they are full, so length decides: 山田花子 passes, 山田
  // does not.
  return japaneseCharPattern.test(lower) ? lower.replace(/\s/g, '').length >= 4 : /\s/.test(lower)
}

export function nameWithAliases(
  displayName: string | null | undefined,
  candidates: readonly string[],
): OwnerIdentity | null {
  const name = displayName?.trim() ?? ''
  if (!name || selfReferenceWords.has(name.toLowerCase())) return null
  // Keyed in lower case, so the first spelling of an alias is kept and later ones are dropped.
  const aliases = new Map<string, string>()
  for (const alias of candidates.map(candidate => candidate.trim())) {
    if (isUsableAlias(alias, name) && !aliases.has(alias.toLowerCase()))
      aliases.set(alias.toLowerCase(), alias)
  }
  return { name, aliases: [...aliases.values()] }
}

export function nameAliasKey(identity: OwnerIdentity | null): string {
  // Depends on the order of the aliases too; the same names in another order give another key.
  return identity ? [identity.name, ...identity.aliases].join('|') : ''
}

export function selfIdentityLine(identity: OwnerIdentity | null): string | null {
  if (!identity) return null
  const aliases = identity.aliases.map(alias => `"${alias}"`).join(', ')
  return (
    `- "${identity.name}"${aliases && ` (also ${aliases})`} is the user.` +
    ' Refer to the user as "you" (in Japanese "あなた", or leave the subject out).' +
    ' Never describe the user as a third person, as an intermediary, or as holding a role in their own affairs.'
  )
}

/** Turns the user's names into "you". */
export function rewriteSelfReferences(
  text: string,
  identity: OwnerIdentity | null,
  { firstName = false } = {},
): string {
  if (!text || !identity) return text
  // Judged on the original text, before an inserted あなた could make an English text look Japanese.
  const japanese = japaneseCharPattern.test(text)
  const names = [identity.name, ...identity.aliases]
  const first = identity.name.split(/\s+/)[0]!
  // The first name is used only on request, since it may belong to somebody else.
  if (firstName && first.length >= 2 && !japaneseCharPattern.test(first)) names.push(first)
  // Longest first: otherwise "Ana Silva" would turn "Ana Silva Costa" into "you Costa" before that
  // alias had its turn.
  const rewritten = names
    .sort((a, b) => b.length - a.length)
    .reduce((current, name) => replaceName(current, name, japanese), text)
  if (japanese) return rewritten
  // The replacement leaves "You is away", which becomes "You are away". A "you was" already in the
  // text is corrected too.
  return rewritten.replace(
    /\b([Yy]ou) (is|was|has|does)\b/g,
    (_, you, verb) => `${you} ${SECOND_PERSON[verb]}`,
  )
}

function replaceName(text: string, name: string, japanese: boolean): string {
  const literal = escapeRegExp(name)
  // The honorific goes with the name, so 山田花子さん becomes あなた and not あなたさん.
  if (japaneseCharPattern.test(name)) return text.replace(new RegExp(literal + HONORIFIC, 'g'), 'あなた')
  // beside a title or another name, a first name is somebody else's
  const [before, after] = /\s/.test(name) ? ['', ''] : [`|${TITLE}`, `|${FURTHER_NAME}`]
  const pattern = new RegExp(
    `(?<!${NAME_CHARACTER}${before})${literal}(?!${NAME_CHARACTER}${after})(['’]s)?${HONORIFIC}`,
    'gu',
  )
  // The offset is the third argument only because the pattern has a single capturing group;
  // another one in the shared fragments would shift it.
  return text.replace(pattern, (_, possessive: string | undefined, at: number) => {
    if (japanese) return possessive ? 'あなたの' : 'あなた'
    return `${startsSentence(text.slice(0, at)) ? 'You' : 'you'}${possessive ? 'r' : ''}`
  })
}

function startsSentence(before: string): boolean {
  // Empty text counts as a start, but a line break without punctuation before it does not.
  return /(?:^|[.!?。])$/.test(before.trimEnd())
}
