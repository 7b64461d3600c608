/*
 * Holds the release notes in the code and picks what to show of them. The installed version
 * selects one entry, the version last seen decides whether that entry is news, and the interface
 * language selects its wording. The functions keep no state, so the caller has to remember the
 * last seen version.
 */
import type { UiLanguage } from '../../common/text-lookup.ts'
import { compareVersions } from '../../common/updates.ts'

interface ChangelogText {
  headline?: string
  lead?: string
  added: string[]
  improved: string[]
}

export interface ChangelogEntry extends ChangelogText {
  version: string
  date: string
  ja?: ChangelogText
}

/** Newest first. */
const WhatsNewChangelog: ChangelogEntry[] = [
  {
    version: '1.3.72',
    date: '2026-12-26',
    headline: 'Tavrine now remembers your meetings.',
    lead: 'People, projects and commitments are collected from what was said, each with its quote.',
    added: [
      'Ask about all your meetings, and follow a citation to the line.',
      'Notes, translation and chat beside the live transcript.',
      'Meetings and memory are the same on all your computers.',
      'Share a meeting as a link.',
    ],
    improved: [
      'Keyboard shortcuts of the browser no longer end a recording.',
      'An unplugged microphone gives way to the default one.',
    ],
    ja: {
      headline: 'Tavrineが会議の内容を覚えるようになりました。',
      lead: '発言の中から人物、プロジェクト、約束ごとを、引用とともに集めます。',
      added: [
        'すべての会議について質問し、引用から該当の発言へ移動できます。',
        '文字起こしの横で、ノート、翻訳、チャットを使えます。',
        '会議とメモリーが、お使いのすべてのパソコンで同期されます。',
        '会議をリンクで共有できます。',
      ],
      improved: [
        'ブラウザのショートカットキーで録音が止まらなくなりました。',
        'マイクが外れているときは、既定のマイクで録音します。',
      ],
    },
  },
]

/**
 * The first match counts as the newest, so the list must stay in its order. With 1.3.72 listed,
 * version 1.3.80 gets that entry and 1.3.70 gets undefined.
 */
export function newestChangelogEntry(appVersion: string): ChangelogEntry | undefined {
  return WhatsNewChangelog.find(({ version }) => compareVersions(version, appVersion) <= 0)
}

export function shouldShowWhatsNew(appVersion: string, lastSeenVersion: string | null): boolean {
  const entry = newestChangelogEntry(appVersion)
  // Without a last seen version nothing is shown. Going from 1.3.71 to 1.3.72 shows the entry;
  // once 1.3.72 was seen, it stays away.
  return !!entry && !!lastSeenVersion && compareVersions(entry.version, lastSeenVersion) > 0
}

export function changelogTextFor(entry: ChangelogEntry, language: UiLanguage): ChangelogText {
  // The fallback is for the whole text, not for each field: a Japanese text without a headline has
  // none, rather than the English one.
  return (language === 'ja' && entry.ja) || entry
}
