import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import type { EntityKind } from '../../../common/memory/proposals.ts'
import { JAPANESE } from '../../../common/scripts.ts'
import { phraseList, wordSet } from './phrase-list.ts'

const NON_NAME_WORDS = wordSet(`
  um uh erm hmm ah oh like yeah yes no okay ok so well right sure thing stuff guy guys this that it everything
  something anything nothing whatever bro dude man mom dad me myself self speaker unknown someone somebody
  everyone people team client clients company project projects app website site meeting call things`)

const GENERIC_JA_REFERENTS = wordSet(
  'インハウス 会社 御社 弊社 貴社 プロジェクト 案件 件 こちら そちら あちら クライアント お客様 チーム',
)

const ORG_NAME_SUFFIXES = phraseList(`
  inc, ltd, llc, plc, gmbh, corp, corporation, company, co, group, holdings, partners, capital, ventures, funds?
  bank, express, airlines?, association, chamber, league, society, club, council, committee, foundation, institute
  university, college, school, academy, meetup, network, agency, studio, labs?, media, systems, solutions, services
  technologies, consulting, realty, properties, estate, hotels?, restaurant, cafe, bar, clinic, hospital, ministry
  government, city, prefecture`)

const ORG_NAME_SUFFIXES_JA =
  /会社|銀行|大学|学校|協会|商事|商会|不動産|ホールディングス|グループ|ファンド|クラブ|事務所|法人|市役所|[社省庁]$/

const ORG_OR_PROJECT_WORDS = phraseList(`
  inc, ltd, llc, plc, gmbh, corp, corporation, company, co, group, holdings, retail, logistics, partners
  partnership, project, pilot, campaign, team, stores?, market, plan, program(me)?, launch, deal, contract, report
  dashboard, agency, bank, university, school, department, office, studio, labs?, systems?, solutions, services
  technolog(y|ies), tech, media, capital, ventures, foundation, association, council, committee, board, site, app
  platform, product, brand, region, city, budget, strategy, proposal, review`)

const ORG_OR_PROJECT_WORDS_JA =
  /会社|チーム|プロジェクト|店舗|銀行|大学|グループ|事業|計画|パイロット|キャンペーン|提携|契約|レポート|[社部課店]$/

const PREPOSITION_IN_NAME = /\s(?:for|against|with|about|from|into|onto|in|on|to|of|and|the|a|an|by|at|vs)\s/i
const CAPITALISED_WORD = /^[A-Z\u00c0-\u00de][A-Za-z\u00c0-\u024f'’.-]*$/

const isCapitalised = (words: string[]) =>
  words.length <= 4 && words.every(word => CAPITALISED_WORD.test(word))
const startsLow = (word: string) => /^[a-z]/.test(word)

export function isOrgName(name: string): boolean {
  return (JAPANESE.test(name) ? ORG_NAME_SUFFIXES_JA : ORG_NAME_SUFFIXES).test(name.trim())
}

export function looksLikePersonName(written: string): boolean {
  const name = written.trim()
  if (!name || name.length > 60) return false
  if (JAPANESE.test(name)) return !ORG_OR_PROJECT_WORDS_JA.test(name)
  return !ORG_OR_PROJECT_WORDS.test(name) && isCapitalised(name.split(/\s+/))
}

/** Keeps fillers, descriptions and half sentences from becoming contacts. */
export function isPlausibleEntityName(written: string, kind: EntityKind): boolean {
  const name = written.normalize('NFKC').trim()
  const key = normalizeNameKey(name)
  if (name.length < 2 || name.length > 60 || NON_NAME_WORDS.has(key)) return false
  if (/[@<>()[\]{}"“”]/.test(name) || /^[\d\s.,:;\-/#%]+$/.test(name)) return false
  if (kind === 'person' && isOrgName(name)) return false
  if (JAPANESE.test(name)) return !GENERIC_JA_REFERENTS.has(name) && !GENERIC_JA_REFERENTS.has(key)
  const words = name.split(/\s+/)
  if (words.length > 5) return false
  if (words.every(word => NON_NAME_WORDS.has(word.toLowerCase().replace(/[^a-z']/g, '')))) return false
  if (kind !== 'person') return isPlausibleTitle(name, words, kind)
  return name.replace(/[^A-Za-z\u00c0-\u024f]/g, '').length > 2 && isCapitalised(words)
}

function isPlausibleTitle(name: string, words: string[], kind: 'org' | 'project'): boolean {
  if (!/[A-Z\u00c0-\u00de\d]/.test(name)) return false
  if (kind === 'project' && /^[A-Z\d]{1,4}$/.test(name)) return false
  const lowWords = words.filter(startsLow).length
  if (PREPOSITION_IN_NAME.test(` ${name} `) && (words.length >= 4 || lowWords >= 2 || !/\bof\b/i.test(name)))
    return false
  const tail = words.slice(1).filter(word => word.length > 2)
  return kind === 'project' ? tail.length < 2 || !tail.every(startsLow) : tail.length === 0 || lowWords < 2
}
