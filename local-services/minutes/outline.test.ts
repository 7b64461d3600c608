/*
 * Checks an outline in Japanese from the summary's Markdown to the finished rows, including
 * speakers without a name of their own.
 */
import { expect, test } from 'vitest'
import type { MinutesExportRequest } from '../../common/minutes.ts'
import { outlineOf } from './outline.ts'

const summary = `# Meeting Summary
## TL;DR
予算を決めました。
## Key Decisions
- **ポスターを減らす**
## Action Items
- [ ] **注文書** — 印刷会社に送る — Owner: Speaker 2 — Due: 金曜日`

test('Japanese minutes name headings, people and owners in Japanese', () => {
  const meeting: MinutesExportRequest['meeting'] = {
    id: 'm',
    title: '予算',
    date: '2026-12-21T10:00:00Z',
    durationSec: 60,
    summary,
    speakers: [
      { id: 0, label: '田中' },
      { id: 1, label: 'Speaker 2' },
      // one person whom the recogniser took for two
      { id: 2, label: '田中' },
    ],
    utterances: [{ speaker_id: 1, start: 0, end: 2, text: '送ります。' }],
  }
  const { facts, sections } = outlineOf({ format: 'md', lang: 'ja', meeting })
  // The third fact lists the attendees. Two ids with the same label count as one person.
  expect(facts[2]).toEqual(['出席者', '田中、話者2'])
  // The lengths must match too, so this also shows that the action heading doesn't remain as an
  // empty section beside its table.
  expect(sections).toMatchObject([
    { heading: '要点' },
    { heading: '主な決定事項' },
    { heading: 'アクションアイテム', rows: [['注文書／印刷会社に送る', '話者2', '金曜日']] },
    { rows: [['0:00', '話者2', '送ります。']] },
  ])
})
