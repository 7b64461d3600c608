import { labelIn } from '../speakers/speaker-labels.ts'
import type { UiLanguage } from '../text-lookup.ts'
import { hasSummaryPlaceholder } from './summary-placeholder.ts'

/**
 * A saved meeting's file says "_Generating summary..._" until there is one. Older ones promise it for "Phase 2";
 * a real summary may speak of a phase 2 as well, but has sections.
 */
export function isSummaryFinished(summary: string | null | undefined): summary is string {
  if (!summary || hasSummaryPlaceholder(summary)) return false
  return !summary.includes('Phase 2') || /^## /m.test(summary)
}

/** The page says itself that this is the summary. */
export function withoutTitle(summary: string): string {
  return summary.replace(/^\s*# (?:Meeting Summary|会議の要約)\s*\n/, '')
}

/** Without a model, a summary ends by telling its owner how to get a better one; nobody else can do that. */
export function withoutStandInNotice(summary: string | null): string | null {
  return (
    summary?.replace(
      /\n*^\((?:Simple rules wrote this|(?:これはAIモデルではなく、)?簡(?:易|単な)ルールで作成)[^()]*\)$/gm,
      '',
    ) ?? null
  )
}

/** For other programs: one that loads a picture tells its server who reads, and what a model put into the address. */
export function withPicturesAsText(markdown: string): string {
  return markdown.replaceAll('![', '!\\[').replace(/<(?=[a-z][\w-]*[\s/][^<>]*=)/gi, '&lt;')
}

const japaneseSummaryHeadings: ReadonlyMap<string, string> = new Map([
  ['Meeting Summary', '会議の要約'],
  ['TL;DR', '要点'],
  ['Key Decisions', '主な決定事項'],
  ['Action Items', 'アクションアイテム'],
  ['Open Questions & Risks', '未解決の論点とリスク'],
  ['Next Steps', '次のステップ'],
  ['What Was Discussed', '話した内容'],
  ['Plans', '予定'],
  ['Main Points', '主なポイント'],
])

const japaneseSummarySentences: ReadonlyMap<string, string> = new Map([
  ['No explicit decisions were recorded.', '明確な決定事項はありませんでした。'],
  ['No action items identified.', 'アクションアイテムはありませんでした。'],
  ['None raised.', '特にありませんでした。'],
])

const HEADING = /^(\s{0,3}#{1,6}\s+)(.+?)([\s#]*)$/
const SENTENCE = /^(\s*(?:[-*•]\s+)?)(_?)([^_]+)\2\s*$/
const ITEM = /^\s*(?:[-*•]|\d{1,2}\.)\s+/

/** Summaries are written with English headings and field names, whatever their language. */
export function localizeSummaryJa(text: string, language: UiLanguage): string {
  if (language !== 'ja') return text
  let inActionItems = false
  const localized = (line: string) => {
    const [, marks, title, ending] = HEADING.exec(line) ?? []
    if (title !== undefined) {
      inActionItems = title === 'Action Items' || title === 'アクションアイテム'
      const known = japaneseSummaryHeadings.get(title)
      return known ? `${marks}${known}${ending}` : line
    }
    const [, start, underscore, sentence = ''] = SENTENCE.exec(line) ?? []
    const known = japaneseSummarySentences.get(sentence.trim())
    if (known) return `${start}${underscore}${known}${underscore}`
    if (!inActionItems || !ITEM.test(line)) return line
    return line
      .replace(/(?<!\s)\s+—\s+/g, '／')
      .replace(/(^|[\s／(（])Owner:\s*/g, '$1担当: ')
      .replace(/(^|[\s／(（])Due:\s*/g, '$1期限: ')
      .replace(/(?<=担当: )Me\b/g, '自分')
  }
  return labelIn(language, text).split('\n').map(localized).join('\n')
}
