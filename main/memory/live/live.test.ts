/*
 * Checks what the memory offers around a live meeting: the briefing, its cache, the guess at the
 * project, and the naming of speakers. Each test opens a fresh memory through openLive, which
 * holds the same contacts, one recorded meeting m1 and a few relations of Ben, then adds the items
 * or projects it needs. The briefing tests mostly call brief, which asks for a meeting that is not
 * stored, and compare the finished text or search it for words that must not appear.
 */
import { describe, expect, test, vi } from 'vitest'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { ProposalChange } from '../../../common/memory/proposals.ts'
import type { Passage } from '../../../common/memory/search.ts'
import {
  learnedItem,
  learnedRelation,
  openTestMemory,
  type TestMemoryOptions,
} from '../../../tests/support/memory.ts'
import { createProject, setMeetingProject } from '../edits/projects.ts'
import { linkMeetingProjects } from '../extraction/project-links.ts'
import { getItemRow } from '../rows/items.ts'
import { insertProposal } from '../rows/proposals.ts'
import { runEmbedItems } from '../vectors/embed-jobs.ts'
import { briefingBlock } from './briefing-blocks.ts'
import { linkSpeaker } from './link-speaker.ts'
import { cachedLiveContext, liveContext } from './live-context.ts'
import { relationToUser } from './person-lines.ts'
import { guessMeetingProject } from './project-guess.ts'
import { resolveSpeaker } from './resolve-speaker.ts'

const [BEN, CY] = ['person:ben-ito', 'person:cy-orr']

/**
 * Options reach the test memory unchanged, so a test can bring its own embedder. Speaker ids in m1
 * count from zero in order of the lines: Ben is 0, Cy is 1 and "Speaker 4" is 3 in the tests that
 * link him.
 */
async function openLive(options?: TestMemoryOptions) {
  const memory = await openTestMemory(options)
  const { ctx } = memory
  await ctx.identity.applyOps([
    ...['Ben Ito', 'Ben Lund', 'Cy Orr', 'Robert'].map(
      name => ({ op: 'upsertEntity', kind: 'person', name }) as const,
    ),
    ...['Acme', 'Lumo'].map(name => ({ op: 'upsertEntity', kind: 'org', name }) as const),
  ])
  memory.saveMeeting({
    id: 'm1',
    title: 'Pricing',
    date: '2026-03-02T09:00:00Z',
    lines: [
      ['Ben Ito', 'The retainer is 4,000 a month.'],
      ['Cy Orr', 'Fine.'],
      ['Speaker 4', 'I will call.'],
    ],
  })
  await memory.runJobs()
  // Ben has one running job and one that ended the month before it began, which is the least that
  // yields a history of employers.
  learnedRelation(ctx, { fromId: BEN, toId: 'org:acme', type: 'works_at', role: 'CTO', validFrom: '2025-06' })
  learnedRelation(ctx, {
    fromId: BEN,
    toId: 'org:lumo',
    type: 'works_at',
    status: 'ended',
    validTo: '2025-05',
  })
  learnedRelation(ctx, { fromId: BEN, toId: SELF_ID, type: 'client_of', validFrom: '2026-01-15' })
  // The position in the list becomes the speaker id. The list holds the user, Ben twice, Cy, an id
  // that no contact has and a speaker with no contact, so each reason to leave somebody out occurs
  // once.
  const brief = (meetingId = 'now') =>
    liveContext(ctx, {
      meetingId,
      recentText: 'Let us talk about the retainer again',
      participants: [SELF_ID, BEN, BEN, CY, 'person:gone', null].map((entityId, speakerId) => ({
        speakerId,
        entityId,
      })),
    })
  return { ...memory, brief }
}

test('a project is named by its whole name, not by a part of another word', async () => {
  const { ctx } = await openLive()
  for (const name of ['Nova', 'Aura', 'ひかり']) await createProject(ctx, { name })
  // Runs the title through both the filing of meetings and the live guess, and fails if the two
  // disagree, so a change to one matcher has to be made in the other.
  const projectsOf = (title: string) => {
    const nobody = { attendees: new Set<string>(), tagged: new Set<string>() }
    const linked = linkMeetingProjects(ctx.db, { meetingId: 'm1', title, text: title, lang: 'en', ...nobody })
    expect(guessMeetingProject(ctx.readCtx(), [], title).map(({ projectId }) => projectId)).toEqual(linked)
    return linked
  }
  // "Innovation" and "renovated" both contain "nova", and "Laura" below contains "aura", so a
  // plain substring search would fail here.
  expect(projectsOf('Innovation workshop in the renovated house')).toEqual([])
  expect(projectsOf('Laura 1:1')).toEqual([])
  expect(projectsOf("Nova's launch")).toEqual(['project:nova'])
  // Japanese puts no space between a name and the particle after it, so a change of script has to
  // end the word as well.
  expect(projectsOf('Novaの定例')).toEqual(['project:nova'])
  expect(projectsOf('ひかりの定例')).toEqual(['project:ひかり'])
})

// When one project's name begins with another's, the longer match takes the text: "Atlas 2 weekly"
// is not filed under Atlas too. "Atlas 24" must not count as "Atlas 2", and Atlas is found beside
// Atlas 2 only when it also stands alone.
test.each([
  ['Atlas 2 weekly', ['project:atlas-2']],
  ['Atlas 24 March', ['project:atlas']],
  ['Atlas and Atlas 2', ['project:atlas', 'project:atlas-2']],
  ['アトラス新館の定例', ['project:あとらす新館']],
])('"%s" is filed under %j', async (title, projects) => {
  const { ctx } = await openLive()
  for (const name of ['Atlas', 'Atlas 2', 'アトラス', 'アトラス新館']) await createProject(ctx, { name })
  const nobody = { attendees: new Set<string>(), tagged: new Set<string>() }
  const linked = linkMeetingProjects(ctx.db, { meetingId: 'm1', title, text: title, lang: 'en', ...nobody })
  // Sorted because the order of the linked projects is not part of what is checked.
  expect(linked.sort()).toEqual(projects)
})

describe('the briefing', () => {
  test('tells who is there, what is owed, what matters now and which project it is', async () => {
    const { ctx, brief } = await openLive()
    await createProject(ctx, { name: 'Atlas' })
    await setMeetingProject(ctx, { meetingId: 'm1', projectId: 'project:atlas', linked: true })
    // Learned before the retainer item, yet expected after it: only the other one shares the word
    // "retainer" with the text that brief sends.
    learnedItem(ctx, { subjectId: BEN, statement: 'Plays chess' }, 'm1')
    learnedItem(ctx, { subjectId: BEN, statement: 'Wants a lower retainer' }, 'm1')
    learnedItem(ctx, { subjectId: BEN, kind: 'objection', statement: 'Doubts the schedule' }, 'm1')
    learnedItem(
      ctx,
      { subjectId: BEN, ownerId: BEN, kind: 'commitment', statement: 'Send the deck', dueDate: '2026-03-05' },
      'm1',
    )
    const briefing = await brief()
    // Speaker 0 is the user and 2 is Ben again, while 4 and 5 lead to no known contact. That
    // leaves 1 and 3.
    expect(briefing.participants.map(({ speakerId }) => speakerId)).toEqual([1, 3])
    expect(briefing.relatedHistory).toMatchObject([{ key: 'H1', meetingId: 'm1' }])
    expect(briefing.promptBlock).toContain(
      [
        '## Ben Ito: CTO at Acme (since Jun 2025)',
        'How the user knows them: Client (Jan 2026)',
        'Changes over time: Client since Jan 2026; At Lumo until May 2025; At Acme since Jun 2025',
        'Shared projects: Atlas (this meeting)',
        'Open commitment (OVERDUE): Send the deck due 2026-03-05 [2026-03-02]',
        'Unresolved objection: Doubts the schedule [2026-03-02]',
        'Noted (fact): Wants a lower retainer [2026-03-02]',
        'Noted (fact): Plays chess [2026-03-02]',
        'Met 2026-03-02 in "Pricing"',
        'Connected to Cy Orr: Both on Atlas',
      ].join('\n'),
    )
    // The relation to the user comes before the employers, although it began later than both jobs.
    // Lumo has no start date and is sorted by its end, May 2025, which puts it ahead of Acme.
    expect(relationToUser({ ...ctx.readCtx(), lang: 'ja' }, BEN).changes).toEqual([
      '2026年1月から顧客',
      '2025年5月までLumo',
      '2025年6月からAcme',
    ])
  })

  test('puts first what is close to the talk in meaning', async () => {
    const isOfMoney = (text: string) => /retainer|budget/.test(text)
    // Texts about money get one direction and all others the one at right angles to it, so the
    // similarity of two texts is either 1 or 0.
    const embed = async (texts: string[]) => ({
      model: 'm',
      dims: 2,
      vectors: texts.map(text => (isOfMoney(text) ? Float32Array.of(1, 0) : Float32Array.of(0, 1))),
    })
    const { ctx } = await openLive({ llm: { embed } })
    for (const statement of ['Has a small budget', 'Plays chess', 'Keeps bees'])
      learnedItem(ctx, { subjectId: BEN, statement })
    await runEmbedItems(ctx)
    const about = async (recentText: string) => {
      const participants = [{ speakerId: 0, entityId: BEN }]
      const briefing = await liveContext(ctx, { meetingId: 'now', recentText, participants })
      return briefing.participants[0]!.relevantItems.map(({ statement }) => statement)
    }
    // The talk says "retainer" and the item says "budget", so their vectors are what brings them
    // together. The second talk points the other way, which puts the same item last.
    expect((await about('So what would the retainer be for half a year?'))[0]).toBe('Has a small budget')
    expect((await about('How was your weekend, and did you go outside?')).at(-1)).toBe('Has a small budget')
  })

  test('leaves out what is known only from an excluded meeting', async () => {
    const { ctx, brief } = await openLive()
    learnedItem(ctx, { subjectId: BEN, statement: 'A secret illness' }, 'm1')
    // This one is about Cy and only directed at Ben, so it reaches Ben's part of the briefing by a
    // separate query that has to respect the exclusion too.
    learnedItem(ctx, { subjectId: CY, counterpartyId: BEN, statement: 'A secret price' }, 'm1')
    learnedItem(ctx, { subjectId: BEN, kind: 'commitment', statement: 'A secret promise' }, 'm1')
    // Learned without naming a meeting, so excluding m1 must not hide it.
    learnedItem(ctx, { subjectId: BEN, statement: 'Plays chess' })
    // Shows that the secrets do appear at first; otherwise the check after the exclusion would
    // pass without proving anything.
    expect((await brief()).promptBlock).toContain('secret')
    await ctx.identity.applyOps([{ op: 'setMeetingExcludedFromVault', meetingId: 'm1', excluded: true }])
    const briefing = JSON.stringify(await brief())
    expect(briefing).not.toContain('secret')
    expect(briefing).toContain('Plays chess')
  })

  test('leaves out the relations, role and projects known only from an excluded meeting', async () => {
    const { ctx, brief, saveMeeting, runJobs } = await openLive()
    saveMeeting({ id: 'm2', title: 'Lunch', date: '2026-03-03T09:00:00Z', lines: [['Robert', 'Hello.']] })
    await runJobs()
    await createProject(ctx, { name: 'Secret' })
    await setMeetingProject(ctx, { meetingId: 'm1', projectId: 'project:secret', linked: true })
    learnedRelation(ctx, { fromId: CY, toId: 'project:secret', type: 'member_of' }, 'm1')
    learnedRelation(ctx, { fromId: CY, toId: 'org:lumo', type: 'works_at', role: 'secret agent' }, 'm1')
    learnedRelation(ctx, { fromId: CY, toId: 'org:acme', type: 'works_at', status: 'ended' }, 'm1')
    learnedRelation(ctx, { fromId: CY, toId: SELF_ID, type: 'custom', label: 'secret admirer' }, 'm1')
    // Two meetings back this relation, so it outlives the exclusion of m1. It is the one thing
    // still known of how the user knows Cy.
    learnedRelation(ctx, { fromId: CY, toId: SELF_ID, type: 'friend_of' }, 'm1', 'm2')
    learnedItem(
      ctx,
      { subjectId: CY, predicate: 'role', objectText: 'secret chief', statement: 'Chief' },
      'm1',
    )
    const relation = { fromId: BEN, type: 'works_at', toName: 'Secret Inc' }
    insertProposal(ctx.db, {
      source: 'meeting',
      sourceRef: 'm1',
      title: 'A new job',
      entityId: BEN,
      originalText: null,
      changes: [{ action: 'create_relation', relation } as ProposalChange],
    })
    // The s flag lets the dots run across lines, because the three secrets stand in different
    // parts of the block, in this order.
    expect((await brief()).promptBlock).toMatch(/Secret Inc.*secret chief.*Secret admirer/s)
    await ctx.identity.applyOps([{ op: 'setMeetingExcludedFromVault', meetingId: 'm1', excluded: true }])
    const briefing = await brief()
    expect(JSON.stringify(briefing)).not.toMatch(/secret/i)
    // Ben's job comes from the setup and stays. Cy's friendship carries no dates, so it gives a
    // word for howYouKnow but nothing to list under changes.
    expect(briefing.participants).toMatchObject([
      { identityLine: 'CTO at Acme (since Jun 2025)' },
      { identityLine: null, howYouKnow: 'Friend', changes: [] },
    ])
  })

  test('is kept for three meetings, until the memory changes', async () => {
    const { ctx, brief } = await openLive()
    // The fourth meeting pushes out the first, so a is gone while b is still held.
    for (const id of ['a', 'b', 'c', 'd']) await brief(id)
    expect(cachedLiveContext(ctx, 'a')).toBeNull()
    expect(JSON.stringify(cachedLiveContext(ctx, 'b'))).toContain('CTO at Acme')
    // Any announced change empties the whole cache, even one that names no contact.
    ctx.emitChanged()
    expect(cachedLiveContext(ctx, 'b')).toBeNull()
  })

  test("is fitted to a chat question's budget, with passages cut around the matching line", async () => {
    const briefing = await (await openLive()).brief()
    // Sixty lines of filler surround the one that answers the question, so the passage can only
    // fit when it is cut.
    const filler = Array(30).fill('[00:01] Cy: Nothing of note was said here.')
    const extra: Passage = {
      ...briefing.relatedHistory[0]!,
      key: 'H9',
      text: [...filler, '[09:00] Ben: The deadline is May.', ...filler].join('\n'),
    }
    const { block, tokens } = briefingBlock(briefing, [extra], 400, { question: 'When is the deadline?' })
    // A dot does not match a line break here, so the pattern allows exactly one line between the
    // opening cut mark and the line that matches.
    expect(block).toMatch(/id="H9">\n\[\.\.\.\]\n.*\n.*deadline is May[\s\S]*\[\.\.\.\]\n<\/data>$/)
    expect(block).not.toContain('[H1]')
    expect(tokens).toBeLessThanOrEqual(400)
    // When the budget is too small to hold anything useful, the result is an empty block that
    // costs no tokens.
    expect(briefingBlock(briefing, [extra], 20)).toEqual({ block: '', tokens: 0 })
  })
})

describe('speakers', () => {
  // A single candidate is not enough for "unique": "Robert Lund" and "Bob" each lead to Robert
  // alone, but only as a likely match, so they stay ambiguous. The full name matches in any case,
  // and a first name is unique when one contact bears it.
  test.each([
    ['ben ito', 'unique', [BEN]],
    ['Ben', 'ambiguous', [BEN, 'person:ben-lund']],
    ['Cy', 'unique', [CY]],
    ['Robert Lund', 'ambiguous', ['person:robert']],
    ['Bob', 'ambiguous', ['person:robert']],
    ['Ada Lovelace', 'none', []],
    [' ', 'none', []],
  ])('the name "%s" is %s', async (name, status, ids) => {
    const resolution = resolveSpeaker((await openLive()).ctx, { name })
    expect([resolution.status, resolution.candidates.map(({ entityId }) => entityId)]).toEqual([status, ids])
  })

  test('a link stores nothing while live or when the files refuse; then it moves what the speaker said', async () => {
    const { ctx } = await openLive()
    const { id } = learnedItem(ctx, { subjectId: 'speaker:m1:3', statement: 'Will call' }, 'm1')
    // Only the first call fails. The live link never reaches the library, so the failure waits for
    // the first stored link, and the retry succeeds.
    const library = { updateSpeakerLabel: vi.fn().mockRejectedValueOnce(new Error('disk full')) }
    const link = { meetingId: 'm1', speakerId: 3, label: ' Di ', createIfMissing: true }
    expect(await linkSpeaker(ctx, { ...link, live: true }, library)).toMatchObject({ entityId: 'person:di' })
    expect(library.updateSpeakerLabel).not.toHaveBeenCalled()
    await expect(linkSpeaker(ctx, link, library)).rejects.toThrow('disk full')
    // The failed write must leave the item with the unnamed speaker, so that the retry still finds
    // it there to move.
    expect(getItemRow(ctx.db, id)?.subject_id).toBe('speaker:m1:3')

    // The contact already exists from the live call, so the same id comes back instead of a second
    // Di. The one item moved is what resolvedItems counts.
    expect(await linkSpeaker(ctx, link, library)).toEqual({
      entityId: 'person:di',
      label: 'Di',
      resolvedItems: 1,
    })
    expect(getItemRow(ctx.db, id)?.subject_id).toBe('person:di')
    const another = { ...link, createIfMissing: false, somebodyNew: true }
    expect(await linkSpeaker(ctx, another, library)).toMatchObject({ entityId: 'person:di-2', label: 'Di' })
  })
})
