/*
 * Runs the learning code against an in-memory style test vault in which the model's answers are
 * queued in advance, either as text or as a function that may edit the vault first or reject. Each
 * test fills the vault with applyEdit, queues the replies, calls one entry point and then reads
 * the store back. The prompts array holds what the model was sent, so that the wording of a prompt
 * can be tested as well as its effect. Replies are used up in order, so they must be pushed before
 * the call that needs them.
 */
import { expect, test, vi } from 'vitest'
import { openTestVault } from '../../../tests/support/vault.ts'
import { cleanupApply, cleanupScan } from '../cleanup/cleanup.ts'
import { createPeopleContext } from '../people/people-context.ts'
import { MeetingExtraction } from './meeting-extraction.ts'
import { createFromText, smartNote } from './note-capture.ts'
import { SpeakerBackfill } from './speaker-backfill.ts'

/**
 * Ben speaks under two spellings and must become one contact, while the generic label must become
 * none.
 */
const kickoff = {
  id: 'm1',
  title: 'Kickoff',
  lines: [
    ['Ben', 'Hello'],
    ['ben', 'Again'],
    ['Cy', 'Hi'],
    ['Speaker 4', 'Hi'],
  ],
} as const

test('a meeting adds its named people; ill-formed and forbidden operations are dropped, and an edit made meanwhile stays', async () => {
  const { context, vault, account, replies } = openTestVault(kickoff)
  // The first operation lacks the op field and has its name as a key, yet it still has to count,
  // since budget 1500 is expected below. The others must leave no trace: a generic speaker, a
  // person without a name, a profile change and a deletion.
  const ops = [
    { setFact: { subject: 'Ben', predicate: 'budget', object: 1500 } },
    { op: 'upsertEntity', kind: 'person', name: 'Speaker 4' },
    { op: 'upsertEntity', kind: 'person' },
    { op: 'setProfile', profile: { name: 'Mallory' } },
    { op: 'deleteEntity', entity: 'Di' },
  ]
  // The edit happens while the model is answering, after the extraction has read the store for its
  // prompt. Prose and a code fence around the JSON make the parser find the array by itself.
  replies.push(async () => {
    await vault.applyEdit([{ op: 'upsertEntity', kind: 'person', name: 'Di' }])
    return `Here you are:\n\`\`\`json\n${JSON.stringify(ops)}\n\`\`\``
  })
  const store = await new MeetingExtraction(context).extractFromMeeting('m1', account.current())
  // Di comes first because the meeting is applied to the store as it stands after the edit, not to
  // the one read for the prompt. Cy is in no operation at all and comes from the speaker labels
  // alone.
  expect(Object.keys(store.entities)).toEqual(['person:di', 'person:ben', 'person:cy'])
  expect(store.entities['person:ben']).toMatchObject({ attendedMeetingIds: ['m1'], notSameAs: ['person:cy'] })
  expect(store.profile).toBeUndefined()

  const block = await createPeopleContext(context).mentionContextFor('What does Ben want?')
  expect(block).toContain(
    '## Ben\nProfile:\nPeople:\n- Ben\nKnown facts:\n- budget 1500\nPrior meetings with Ben:\n- Kickoff',
  )
})

test('the back-fill writes nothing while a meeting is unreadable, and succeeds only once', async () => {
  const { context, vault, userData } = openTestVault(
    kickoff,
    { id: 'm2', lines: [['Di', 'Hi']] },
    { id: 'm3', lines: [['Ed', 'Hi']] },
  )
  // Ed spoke only in this meeting, so he must not turn up in the names added below.
  await vault.applyEdit([{ op: 'setMeetingExcludedFromVault', meetingId: 'm3', excluded: true }])
  const backfill = new SpeakerBackfill(context, userData)
  // Only the first read fails. The other meetings can be read, and yet nothing of them may be
  // written in that run.
  vi.spyOn(context.library, 'getMeetingData').mockRejectedValueOnce(new Error('EIO'))
  await expect(backfill.backfillMissingSpeakersOnce()).rejects.toThrow('could not process 1 meeting(s)')
  expect((await vault.getStore()).entities).toEqual({})
  // The failed run did not use up the one chance, so this run adds everybody. The next one finds
  // the work done and adds nobody.
  expect(await backfill.backfillMissingSpeakersOnce()).toEqual({ added: ['Ben', 'Cy', 'Di'] })
  expect(await backfill.backfillMissingSpeakersOnce()).toEqual({ added: [] })
})

test('the back-fill leaves what the user said of who was there, and follows the contacts that speakers are linked to', async () => {
  const { context, vault, userData } = openTestVault(kickoff)
  const person = { op: 'upsertEntity', kind: 'person' } as const
  const meeting = { op: 'setPersonMeetingAttendance', meetingId: 'm1' } as const
  // Petra was there though no speaker has her name, and Ben was not though he has lines. Cy is
  // renamed and his aliases are emptied, so that the label "Cy" no longer leads to him by name.
  await vault.applyEdit([
    ...['Petra Kolb', 'Ben', 'Cy'].map(name => ({ ...person, name })),
    { ...meeting, person: 'Petra Kolb', attending: true },
    { ...meeting, person: 'Ben', attending: false },
    { op: 'renameEntity', entity: 'person:cy', name: 'Cyrus Vale' },
    { op: 'setAliases', entity: 'person:cy', aliases: [] },
  ])
  const { metadata } = (await context.library.getMeetingData('m1'))!
  // This link is all that ties the speaker to Cyrus Vale. If it were ignored, a second contact
  // named Cy would appear in the result.
  metadata.speakers.find(({ label }) => label === 'Cy')!.entityId = 'person:cy'
  await new SpeakerBackfill(context, userData).backfillMissingSpeakersOnce()
  const { entities } = await vault.getStore()
  // Each row is a name followed by the meetings attended, so Ben's row without a meeting shows
  // that his absence was kept.
  expect(
    Object.values(entities).map(({ name, attendedMeetingIds = [] }) => [name, ...attendedMeetingIds]),
  ).toEqual([['Petra Kolb', 'm1'], ['Ben'], ['Cyrus Vale', 'm1']])
})

test('the back-fill makes no contact of a first name that several have, unless it is their own', async () => {
  const lines = ['Anna', 'Tom', 'Eva', 'Zoe'].map(name => [name, 'Hi'] as const)
  const { context, vault, userData } = openTestVault({ id: 'm1', lines })
  // One case for each label: Anna fits two contacts and is nobody's full name, Tom fits one longer
  // name, Eva is one contact's whole name beside two longer ones, and Zoe fits two but gets a link
  // below.
  const known = ['Anna Berg', 'Anna Vik', 'Tom Reed', 'Eva', 'Eva Lund', 'Eva Moe', 'Zoe Kim', 'Zoe Lee']
  await vault.applyEdit(known.map(name => ({ op: 'upsertEntity', kind: 'person', name }) as const))
  const { metadata } = (await context.library.getMeetingData('m1'))!
  metadata.speakers.find(({ label }) => label === 'Zoe')!.entityId = 'person:zoe-lee'
  const { added } = await new SpeakerBackfill(context, userData).backfillMissingSpeakersOnce()
  // Only Tom is new. He is not merged into Tom Reed, Anna is left out as undecided, and Eva and
  // Zoe lead to contacts that exist.
  expect(added).toEqual(['Tom'])
  const people = Object.values((await vault.getStore()).entities)
  const attendees = people.filter(({ attendedMeetingIds }) => attendedMeetingIds?.includes('m1'))
  expect(attendees.map(({ name }) => name)).toEqual(['Eva', 'Zoe Lee', 'Tom'])
})

test('a note reaches the one contact who is meant, or asks which one', async () => {
  const { context, vault, replies, prompts } = openTestVault()
  const person = { op: 'upsertEntity', kind: 'person' } as const
  // The flag "another" allows a second Uri Katz instead of updating the first. The two differ in
  // id, in the employer of one and in the org attribute of the other.
  const store = await vault.applyEdit([
    ...['Lea Sommer', 'Uri Katz', 'Yui Ito', '田中 太郎'].map(name => ({ ...person, name })),
    { ...person, name: 'Uri Katz', another: true, attributes: { org: 'Silva Hotels' } },
    { op: 'addRelationship', from: 'person:uri-katz', to: 'Kiefer Druck', type: 'works_at' },
  ])
  // The second namesake's id is assigned by the vault, so it is looked up here rather than written
  // out.
  const [, other] = Object.values(store.entities).filter(({ name }) => name === 'Uri Katz')
  const add = (...ops: object[]) => {
    replies.push(JSON.stringify(ops))
    return createFromText(context, 'A note')
  }
  const phone = (entity: string) => ({ op: 'setAttribute', entity, key: 'phone', value: '0171 2345' })
  // Lists the ids of those with a phone number in the order of the store, which shows whom an
  // operation really reached.
  const holders = async () =>
    Object.values((await vault.getStore()).entities).flatMap(({ id, attributes }) =>
      attributes.phone ? id : [],
    )

  // The bare name fits both namesakes, so the whole note is held back. Lea's number, which is
  // clear by itself, is not saved either.
  expect(await add({ ...person, name: 'Lea' }, phone('Lea'), phone('Uri Katz'))).toMatchObject({
    appliedOps: 0,
    unclear: ['Uri Katz'],
  })
  // Lea shares her first name with nobody and is listed without an id, whereas both Uris carry
  // what tells them apart.
  expect(prompts[0]).toContain('Lea Sommer (person)')
  expect(prompts[0]).toContain('Uri Katz (person; id: person:uri-katz; works_at Kiefer Druck)')
  expect(prompts[0]).toContain(`Uri Katz (person; id: ${other!.id}; org: Silva Hotels)`)
  expect(await holders()).toEqual([])

  // An id in brackets after the name settles which Uri is meant, also for the bare upsert in the
  // same reply. A first name reaches its only holder, in Japanese script too, and an unknown full
  // name makes a new contact.
  const { savedOps } = await add(
    { ...person, name: 'Uri Katz' },
    phone('Lea'),
    phone(`Uri Katz (${other!.id})`),
    phone('田中'),
    phone('Ben Okafor'),
  )
  // The saved operations name people by their full names, not by ids. The upsert of the known Uri
  // is not among them.
  expect(savedOps.map(op => 'entity' in op && op.entity)).toEqual([
    'Lea Sommer',
    'Uri Katz',
    '田中 太郎',
    'Ben Okafor',
  ])
  expect(await holders()).toEqual(['person:lea-sommer', 'person:田中太郎', other!.id, 'person:ben-okafor'])

  // While an entry's own notes are edited, its bare name means that entry, so the same words that
  // were unclear above now reach the second Uri.
  replies.push(JSON.stringify([{ op: 'setAttribute', entity: 'Uri Katz', key: 'role', value: 'CFO' }]))
  const { entities } = (await smartNote(context, other!.id, 'He is CFO now')).store
  expect([entities['person:uri-katz'], entities[other!.id]].map(uri => uri?.attributes.role)).toEqual([
    undefined,
    'CFO',
  ])
})

test('a company in a note is nobody whose first name it has', async () => {
  const { context, vault, replies } = openTestVault()
  const people = ['Mercedes Lopez', 'Paris Cole']
  await vault.applyEdit(people.map(name => ({ op: 'upsertEntity', kind: 'person', name }) as const))
  // Mercedes is declared as an org in the reply itself. Paris is declared nowhere, and only the
  // works_at link tells that it is an employer.
  const ops = [
    { op: 'upsertEntity', kind: 'org', name: 'Mercedes' },
    { op: 'setFact', subject: 'Mercedes', predicate: 'budget', object: '12,000' },
    { op: 'upsertEntity', kind: 'person', name: 'Lea Meyer' },
    { op: 'addRelationship', from: 'Lea Meyer', to: 'Paris', type: 'works_at' },
  ]
  replies.push(JSON.stringify(ops))
  const { store } = await createFromText(context, 'Lea Meyer of Paris has 12,000 from Mercedes.')
  // Neither Mercedes Lopez nor Paris Cole may be touched, although each is the only person with
  // that first name.
  expect(Object.values(store.facts).map(({ subjectId }) => subjectId)).toEqual(['org:mercedes'])
  expect(Object.values(store.relationships).map(({ toId }) => toId)).toEqual(['org:paris'])
})

test('a note makes contacts, and an entry keeps its notes when the model fails', async () => {
  const { context, replies } = openTestVault()
  replies.push(
    '[{"op":"upsertEntity","kind":"person","name":"Ben"},{"op":"addNote","entity":"Ben","note":"x"}]',
  )
  expect(await createFromText(context, 'Ben is new')).toMatchObject({
    appliedOps: 2,
    savedOps: { length: 2 },
  })
  replies.push(() => Promise.reject(new Error('LLM error 500')))
  // The notes are kept with the spaces around them, just as they were typed.
  expect((await smartNote(context, 'Ben', ' likes tea ')).store.entities['person:ben']?.notes).toBe(
    ' likes tea ',
  )
})

test('the model is told what the memory knows of a contact', async () => {
  const { context, vault, replies, prompts } = openTestVault()
  const store = await vault.applyEdit([
    { op: 'upsertEntity', kind: 'person', name: 'Ben' },
    { op: 'upsertEntity', kind: 'org', name: 'Acme' },
  ])
  const record = { source: 'meeting', updatedAt: '' }
  const fact = {
    ...record,
    id: 'f',
    subjectId: 'person:ben',
    predicate: 'diet',
    object: 'vegan',
    confidence: 1,
  }
  const job = { ...record, id: 'r', fromId: 'person:ben', toId: 'org:acme', type: 'works_at' }
  // The prompts must be built from getPromptStore, since the fact and the job exist only there and
  // not in the store that the edits produced.
  vi.spyOn(vault, 'getPromptStore').mockResolvedValue({
    ...store,
    audit: [],
    facts: { f: { ...fact, sourceMeetingId: 'm1' } },
    relationships: { r: job },
  })
  // The first reply answers the note and the second the clean-up, which expects an object instead
  // of an array.
  replies.push('[]', '{"remove":[]}')
  await smartNote(context, 'Ben', 'Met him again')
  await cleanupScan(context)
  expect(prompts[0]).toContain('- facts: diet: vegan\n- connections: Ben works_at Acme')
  // The count of one meeting comes from the sourceMeetingId of Ben's fact. The job has none, so
  // Acme has no meeting to show, and its link is told from the other end.
  expect(prompts[1]).toContain('- Ben (person) [works_at Acme] {from 1 meeting(s)}')
  expect(prompts[1]).toContain('- Acme (org) [Ben works_at it] {no meeting provenance}')
})

test('a clean-up never proposes the user, and can be undone once', async () => {
  const { context, vault, replies } = openTestVault()
  const before = await vault.applyEdit([
    { op: 'setProfile', profile: { name: 'Ada' } },
    { op: 'upsertEntity', kind: 'org', name: 'Demo Inc' },
  ])
  // Ada is the user, and Nobody is unknown. Demo Inc is named twice, once with its kind appended,
  // and must come out as one proposal that keeps the reason.
  replies.push('{"remove":["Ada",{"name":"Demo Inc (org)","reason":"demo"},"Demo Inc","Nobody"]}')
  expect(await cleanupScan(context)).toEqual([
    { id: 'org:demo-inc', name: 'Demo Inc', kind: 'org', reason: 'demo' },
  ])
  // The user's own id is refused here too, not only in the scan. The id "constructor" names
  // something that every plain object inherits, so a lookup must not take it for an entry.
  expect((await cleanupApply(context, ['org:demo-inc', 'person:self', 'constructor'])).removed).toEqual([
    'Demo Inc',
  ])
  expect(await vault.undoLast()).toEqual(before)
  expect(await vault.undoLast()).toBeNull()
})
