/*
 * Measures how long the memory's views take to build from a large database, each against reading
 * the whole `items` table. `fill` writes the contacts, projects, meetings, items, audit rows and
 * proposals straight into a test memory, once for all the measures. Each entry of `views` then
 * becomes a measure that runs its view seven times and takes the middle time. The views only read,
 * while the measure itself writes a little before each run.
 */
import type { ProposalChange } from '../../common/memory/proposals.ts'
import { duplicates } from '../../main/memory/contacts/duplicates.ts'
import type { MemoryContext } from '../../main/memory/context/context.ts'
import { setMeta } from '../../main/memory/db/meta.ts'
import { addDays } from '../../main/memory/db/times.ts'
import { insertAudit } from '../../main/memory/rows/audit.ts'
import { insertProposal } from '../../main/memory/rows/proposals.ts'
import { insertRow } from '../../main/memory/rows/write-row.ts'
import { projectStore } from '../../main/memory/vault/project-store.ts'
import { entityList } from '../../main/memory/views/contact-list.ts'
import { entityPage } from '../../main/memory/views/entity-page.ts'
import { hubBlocks } from '../../main/memory/views/hub.ts'
import { buildProjectDetail } from '../../main/memory/views/project-page.ts'
import { projectList } from '../../main/memory/views/projects.ts'
import { buildEntityTimeline } from '../../main/memory/views/timeline.ts'
import { word } from '../support/generated-meetings.ts'
import { learnedItem, learnedRelation, openTestMemory, TEST_NOW } from '../support/memory.ts'
import { type Measure, median, milliseconds } from './measure.ts'

const MEETINGS = 1_000
const PEOPLE = 1_000
const PROJECTS = 40
const ITEMS_PER_MEETING = 20
const KINDS = ['fact', 'commitment', 'decision', 'open_question'] as const

/**
 * The word and number are those of the names given in `fill`, so `word(5) 5` and the id for 5
 * belong together. A change to one needs the same change in the other. The remainder lets callers
 * pass numbers beyond the last contact.
 */
const person = (n: number) => `person:${word(n % PEOPLE)}-${n % PEOPLE}`
const project = (n: number) => `project:plan-${n % PROJECTS}`

/** Years of meetings, with one person who attended them all. */
async function fill(): Promise<MemoryContext> {
  const { ctx, db } = await openTestMemory()
  await ctx.identity.applyOps([
    ...Array.from(
      { length: PEOPLE },
      (_, n) => ({ op: 'upsertEntity', kind: 'person', name: `${word(n)} ${n}` }) as const,
    ),
    ...Array.from(
      { length: PROJECTS },
      (_, n) => ({ op: 'upsertEntity', kind: 'project', name: `Plan ${n}` }) as const,
    ),
  ])
  // All the rows go in under one transaction, which spares a commit for each of the many thousand
  // inserts.
  db.tx(() => {
    for (let n = 0; n < MEETINGS; n++) {
      // Meeting n lies n days before the fixed test time, so the library reaches back almost 1,000
      // days whenever this runs.
      const [meeting_id, now] = [`m${n}`, addDays(TEST_NOW, -n)]
      // Meeting 3 has the user's own entry and persons 0, 3, 21 and 39. Person 0 is in every
      // meeting and so becomes the heaviest page and timeline.
      const attendees = ['person:self', person(0), person(n), person(n * 7), person(n * 13)]
      insertRow(db, 'meetings', { id: meeting_id, title: `Meeting ${n}`, date: now, updated_at: now })
      insertRow(db, 'meeting_projects', {
        meeting_id,
        project_id: project(n),
        score: 1,
        origin: 'auto',
        status: 'active',
      })
      // The same person can come up twice: in meeting 0 all four numbers give person 0, and in
      // meeting 500 three of them give person 500. `OR IGNORE` drops the repeats, which would
      // otherwise clash.
      for (const entity_id of attendees)
        insertRow(
          db,
          'meeting_entities',
          { meeting_id, entity_id, role: 'attendee', origin: 'speaker' },
          'OR IGNORE',
        )
      // The 1,000 persons spread over 50 organisations, 20 to each.
      learnedRelation(ctx, { fromId: person(n), toId: `org:${n % 50}`, type: 'works_at' }, meeting_id)
      // Four kinds and five attendees have no common factor, so the 20 items meet each pairing of
      // kind and place in the list exactly once. Item 7 is an open question about the attendee at
      // place 2.
      for (let i = 0; i < ITEMS_PER_MEETING; i++) {
        const statement = `The ${word(n + i)} of the ${word(i)} is to be ready before the next meeting.`
        const { id } = learnedItem(
          ctx,
          { kind: KINDS[i % 4], subjectId: attendees[i % 5]!, statement, observedAt: now },
          meeting_id,
        )
        insertAudit(db, {
          actor: 'extraction',
          op: 'create_item',
          targetType: 'item',
          targetId: id,
          summary: statement,
        })
      }
      // Each meeting leaves a proposal with five changes of 500 characters, so a view that reads
      // proposals has bulky rows to go through. Only a few fields are filled in, hence the cast
      // below.
      const changes = attendees.map(subjectId => ({
        action: 'create_item',
        item: { subjectId },
        summary: 'x'.repeat(500),
      }))
      insertProposal(db, {
        source: 'meeting',
        sourceRef: meeting_id,
        title: '',
        changes: changes as ProposalChange[],
      })
    }
  })
  return ctx
}

/**
 * The promise is kept, not its result, so a second measure that asks during the filling waits for
 * the same memory and doesn't start another.
 */
let filled: Promise<MemoryContext> | undefined

/**
 * Each view is called with a context that it takes anew from `readCtx` or with the database
 * itself. Those for one person or project use number 0, which has the most meetings in the case of
 * the person.
 */
const views: Record<string, (ctx: MemoryContext) => unknown> = {
  'the contact list': ctx => entityList(ctx.readCtx(), {}),
  'a search among contacts': ctx => entityList(ctx.readCtx(), { query: word(3), limit: 20 }),
  'the page of the person met most': ctx => entityPage(ctx.readCtx(), person(0), duplicates(ctx, person(0))),
  'their timeline': ctx => buildEntityTimeline(ctx.readCtx(), { entityId: person(0) }),
  'the project list': ctx => projectList(ctx.readCtx()),
  'a project page': ctx => buildProjectDetail(ctx.readCtx(), project(0)),
  'the hub': ctx => hubBlocks(ctx.readCtx()),
  'the projected identity store': ctx => projectStore(ctx.db, ctx.identity.store),
}

export const measures: Measure[] = Object.entries(views).map(([name, read]) => ({
  name: `${name} with 1,000 contacts and 20,000 memories, to reading them all`,
  limit: 1,
  async run() {
    // Filling happens before the clock starts, in whichever measure runs first.
    filled ??= fill()
    const ctx = await filled
    const ms = await median(7, () => {
      // A write, so that nothing memoised helps.
      setMeta(ctx.db, 'bench', '')
      return milliseconds(() => read(ctx))
    })
    // Reading every item on the same machine and database is the yardstick: a view that takes 30
    // ms where this takes 60 ms has a ratio of 0.5.
    const allMs = await median(3, () => milliseconds(() => ctx.db.all('SELECT * FROM items')))
    return { ratio: ms / allMs, detail: `${ms.toFixed(0)} ms to ${allMs.toFixed(0)} ms` }
  },
}))
