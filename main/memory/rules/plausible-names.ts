import type { EntityKind } from '../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../common/memory/records.ts'
import { JAPANESE } from '../../../common/scripts.ts'
import { escapeRegExp } from '../../../common/values.ts'
import { phraseList, wordSet } from './phrase-list.ts'

const NO_NAMES = wordSet(`
  um uh erm hmm ah oh like yeah yes no okay ok so well right sure thing stuff guy guys this that it the a an everything
  something anything nothing whatever bro dude man mom dad me myself self speaker unknown someone somebody
  everyone people team client clients company project projects app website site meeting call things
  インハウス 会社 御社 弊社 貴社 プロジェクト 案件 件 こちら そちら あちら クライアント お客様 チーム`)

const ORG_WORDS = phraseList(`
  inc, ltd, llc, plc, gmbh, corp, corporation, company, co, group, holdings, partners, capital, ventures, funds?
  bank, express, airlines?, association, chamber, league, society, club, council, committee, foundation, institute
  university, college, school, academy, meetup, network, agency, studio, labs?, media, systems, solutions, services
  technologies, consulting, realty, properties, estate, hotels?, restaurant, cafe, bar, clinic, hospital, ministry
  government, city, prefecture, team, department, office, board`)

const ORG_WORDS_JA =
  /会社|銀行|大学|学校|協会|商事|商会|不動産|ホールディングス|グループ|ファンド|クラブ|事務所|法人|市役所|チーム|[社省庁部課店]$/

/** A guess for a name that the reply lists neither among the people nor among the organizations. */
export function isOrgName(name: string): boolean {
  return orgWords(name).test(name.trim())
}

const orgWords = (name: string) => (JAPANESE.test(name) ? ORG_WORDS_JA : ORG_WORDS)

/** Whether it may be what somebody or something is called: "adidas" and "Petra de Vries", but not "the client". */
export function mayBeName(written: string, kind?: EntityKind): boolean {
  const name = written.normalize('NFKC').trim()
  const words = name.toLowerCase().match(/[\p{L}\p{M}\p{N}']+/gu) ?? []
  return (
    name.length >= 2 &&
    name.length <= 60 &&
    /[\p{L}&]/u.test(name) &&
    !/[@<>()[\]{}"“”]/.test(name) &&
    // Site A and the firm IT
    ((kind !== 'person' && /(?:^|\s)IT$|\sA$/.test(name)) || !words.every(word => NO_NAMES.has(word)))
  )
}

/**
 * "Norvale" and "1&1", but not "the council", "die Agentur" or 税務署, though the speakers mean a certain one. Each German
 * noun has a capital, and no Japanese one.
 */
export function isWrittenLikeName(name: string, lines: readonly EvidenceRef[]): boolean {
  const rest = name
    .replace(/^the\s/i, '')
    .split(orgWords(name))
    .join('')
  const noun = new RegExp(
    String.raw`(?<!\p{L})(?:d(?:ie|er|as|e[mns])|beim|vom|zu[mr]) ${escapeRegExp(name)}`,
    'iu',
  )
  return (
    /[\p{Lu}\p{N}]|(?!\p{Script=Han})\p{Lo}/u.test(rest) &&
    !/^\p{Ll}+\s/u.test(name) &&
    (name.includes(' ') || !lines.some(({ quote }) => noun.test(quote)))
  )
}
