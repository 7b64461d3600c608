/*
 * Pins down which names leave the application with a shared link or a request for minutes. Both
 * payloads are built from the same meeting and held to the same expectation, so a change that
 * reaches only one of them fails here. The last test covers the relabelling of speakers alone.
 */
import { expect, test } from 'vitest'
import type { MeetingData } from '../../../common/meeting.ts'
import { minutesPayload } from '../../export/minutes/request.ts'
import { buildSharePayload, relabelSelfSpeakers } from './payload.ts'

test('a link and the minutes carry names, but no voiceprint and no contact', () => {
  const speakers = [
    { id: 0, label: 'Me', entityId: 'person:self', embedding: [0.25] },
    { id: 1, label: 'Bo', entityId: 'person:bo', embedding: [0.75] },
  ]
  const meeting = { metadata: { title: 'Budget', speakers }, utterances: [], summary: '' }
  const data = meeting as unknown as MeetingData
  const told = [
    buildSharePayload(data, { share_id: 's', shared_at: '', url: '' }, 'Ann').speakers,
    minutesPayload(data, { format: 'pdf', lang: 'en' }, 'Ann').meeting.speakers,
  ]
  // toEqual fails on a further key that has a value, so an entityId or embedding that slipped
  // through shows up here.
  for (const sent of told)
    expect(sent).toEqual([
      { id: 0, label: 'Ann' },
      { id: 1, label: 'Bo' },
    ])
})

test('a link and the minutes call the user as they did at their microphone', () => {
  // The label in the recording differs from the profile name on purpose: 'Tom Weber' has to win
  // over 'Tom Office'.
  const speakers = [{ id: 0, label: 'Tom Weber' }]
  const data = { metadata: { speakers }, utterances: [], summary: 'Me: sends it' } as unknown as MeetingData
  const link = buildSharePayload(data, { share_id: 's', shared_at: '', url: '' }, 'Tom Office')
  const { meeting } = minutesPayload(data, { format: 'pdf', lang: 'en' }, 'Tom Office')
  expect(link.owner_name).toBe('Tom Weber')
  for (const sent of [link, meeting]) expect(sent).toMatchObject({ speakers, summary: 'Tom Weber: sends it' })
})

// Each row holds the labels before and after. In the second, 'Speaker 1' keeps its label because
// 'Me' already marks the user.
test.each([
  [
    ['Speaker 1', 'Bo'],
    ['Ann', 'Bo'],
  ],
  [
    ['Speaker 1', 'Me'],
    ['Speaker 1', 'Ann'],
  ],
  [
    ['Me', 'Ann'],
    ['Ann', 'Ann'],
  ],
])('%j reads %j elsewhere', (labels, told) => {
  const speakers = labels.map((label, id) => ({ id, label }))
  expect(relabelSelfSpeakers({ speakers }, 'Ann').map(({ label }) => label)).toEqual(told)
})
