import { searchKey, searchText } from '../../common/identity/name-key.ts'

export const paletteKinds = ['person', 'meeting', 'action'] as const

export interface PaletteItem {
  id: string
  kind: (typeof paletteKinds)[number]
  label: string
  keywords?: readonly string[]
  /** Of equal labels, the newest comes first. */
  date?: string
  /** Tells rows of one label apart. */
  detail?: string
  usageCount?: number
  /** 0 to 1; favours items that fit the current screen. */
  contextWeight?: number
}

interface RankedPaletteItem<Item = PaletteItem> {
  item: Item
  relevance: number
  score: number
}

/** A keyword never beats the same match on the label. */
const KEYWORD_PENALTY = 60
/** From this relevance on, a text holds the query as it was typed. */
const LITERAL_MATCH = 740 - KEYWORD_PENALTY

interface ItemTexts {
  label: string
  keywords: string[]
  /** Of a person, what they do. */
  detail: string
}

const textsCache = new WeakMap<PaletteItem, ItemTexts>()

/** Cached, since every keystroke compares thousands of items. */
function normalizedTexts(item: PaletteItem): ItemTexts {
  let texts = textsCache.get(item)
  if (!texts) {
    const [label = '', ...otherSpelling] = searchText(item.label).split('\n')
    texts = {
      label,
      keywords: [...otherSpelling, ...(item.keywords ?? []).map(searchText)],
      detail: item.kind === 'person' ? searchText(item.detail ?? '') : '',
    }
    textsCache.set(item, texts)
  }
  return texts
}

/** The matching items, best first. Usage only orders items of equal relevance. */
export function rankPaletteItems<Item extends PaletteItem>(
  items: readonly Item[],
  query: string,
  { limit }: { limit?: number } = {},
): RankedPaletteItem<Item>[] {
  const wanted = searchKey(query)
  const ranked = items.flatMap(item => {
    const { label, keywords, detail } = normalizedTexts(item)
    const relevance = wanted
      ? Math.max(
          matchScore(label, wanted),
          ...keywords.map(keyword => matchScore(keyword, wanted) - KEYWORD_PENALTY),
          detail.includes(wanted) ? LITERAL_MATCH : 0,
        )
      : 1
    return relevance > 0 ? { item, relevance, score: relevance * 1000 + usageBoost(item) } : []
  })
  ranked.sort(
    (a, b) =>
      b.score - a.score ||
      byCodeUnit(normalizedTexts(a.item).label, normalizedTexts(b.item).label) ||
      paletteKinds.indexOf(a.item.kind) - paletteKinds.indexOf(b.item.kind) ||
      byCodeUnit(b.item.date ?? '', a.item.date ?? '') ||
      byCodeUnit(a.item.id, b.item.id),
  )
  return limit === undefined ? ranked : ranked.slice(0, Math.max(0, limit))
}

/** What Enter takes: the best item that fits what was typed, in whatever order the sections stand. */
export function bestFit<Item extends PaletteItem>(
  ranked: readonly RankedPaletteItem<Item>[],
  query: string,
): Item | undefined {
  const typed = searchKey(query).split(' ')
  return ranked.find(({ item, relevance }) => {
    if (relevance >= LITERAL_MATCH) return true
    const words = normalizedTexts(item).label.split(' ')
    return typed.every(start => words.some(word => word.startsWith(start)))
  })?.item
}

function matchScore(text: string, query: string): number {
  if (text === query) return 1000
  const position = text.indexOf(query)
  if (position < 0) return subsequenceScore(text, query)
  if (position === 0) return 900 - Math.min(text.length - query.length, 40)
  if (text.split(' ').some(word => word.startsWith(query))) return 840 - Math.min(text.length, 40)
  return 780 - Math.min(position, 40)
}

function subsequenceScore(text: string, query: string): number {
  let score = 200
  let previous: number | undefined
  for (let i = 0; i < query.length; i++) {
    const position = text.indexOf(query.charAt(i), previous === undefined ? 0 : previous + 1)
    if (position < 0) return 0
    score += previous === position - 1 ? 8 : 2
    if (position === 0 || text[position - 1] === ' ') score += 12
    previous = position
  }
  return score - Math.min(text.length - query.length, 100)
}

function usageBoost({ usageCount = 0, contextWeight = 0 }: PaletteItem): number {
  const clamp = (value: number, max: number) => Math.min(Math.max(value, 0), max)
  return Math.min(999, Math.round(Math.log2(clamp(usageCount, 100) + 1) * 60 + clamp(contextWeight, 1) * 400))
}

function byCodeUnit(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0
}
