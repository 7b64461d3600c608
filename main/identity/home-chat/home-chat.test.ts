/*
 * These tests run HomeChat, chunkTranscript and ChatHistoryStore against a test vault whose model
 * plays back queued replies. In the home chat tests one ask takes a first reply for the choice of
 * meetings and then one for each answer attempt, so the order in which replies are queued decides
 * which call gets which text. The prompts sent, the text streamed to the user and the entities
 * stored are then compared with what the reply tried to do. The history tests work on real files
 * in the test vault's user data folder and need no model.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { openTestVault } from '../../../tests/support/vault.ts'
import { ChatHistoryStore } from './chat-history-store.ts'
import { HomeChat } from './home-chat.ts'
import { chunkTranscript } from './retrieval-index.ts'

/**
 * The newline in front puts the fence on a line of its own after the sentence, and the operations
 * are written as one JSON array, even when there is just one.
 */
const opsBlock = (...ops: object[]) => `\n\`\`\`vault-ops\n${JSON.stringify(ops)}\n\`\`\``

/**
 * Meeting m0 is the newest and each later number is a day older: m10 falls on 2026-01-21. A count
 * above 22 would give a day of one digit, such as "2026-01-9", which is no ISO date.
 */
function openChat(count = 1) {
  const meetings = Array.from({ length: count }, (_, i) => ({
    id: `m${i}`,
    title: `Sync ${i}`,
    date: `2026-01-${31 - i}T09:00:00Z`,
    lines: [['Ben', `Said in number ${i}.`]] as const,
  }))
  const opened = openTestVault(...meetings)
  const chat = new HomeChat(opened.context)
  const shown: string[] = []
  // The account is read at each call, so an ask belongs to whoever is signed in at that moment.
  // The fixed request id is what the cancel test refers to.
  const ask = (question: string) =>
    chat.askHome(
      { requestId: 'r1', question, messages: [] },
      text => shown.push(text),
      opened.account.current(),
    )
  // the choice of meetings
  opened.replies.push('[]')
  // One '[]' is already queued here, which serves the first ask only. A test that asks twice has
  // to queue another in front of its second answer.
  return { ...opened, chat, ask, shown }
}

describe('answers without the memory database', () => {
  test('a requested meeting is opened unless it is excluded, and the request is never shown', async () => {
    const { ask, shown, replies, prompts, vault } = openChat(12)
    await vault.applyEdit([{ op: 'setMeetingExcludedFromVault', meetingId: 'm11', excluded: true }])
    // The lower case, the leading space and the space after the brackets must still be read as a
    // request. The answer begins with "<" so that the holder, which keeps back a possible "<<",
    // has to let it go once "b" follows.
    replies.push(' << open: 2026-01-21 | Sync 10; 2026-01-20 | Sync 11>>', '<b> it is.')
    expect((await ask('What happened?')).display).toBe('<b> it is.')
    expect(shown.join('')).toBe('<b> it is.')
    // The three prompts are the choice of meetings, the first attempt and the attempt after
    // opening. Only the last holds the text of m10, so the request is what brought it in.
    expect(prompts.map(prompt => prompt.includes('Said in number 10.'))).toEqual([false, false, true])
    // The excluded m11 isn't in the index that requests are matched against, so its date finds no
    // meeting. Its title must be missing as well as its transcript.
    expect(prompts.join()).not.toMatch(/Sync 11|number 11/)
  })

  test('a request may follow a sentence, of which the answer is free', async () => {
    const { ask, shown, replies, prompts } = openChat(12)
    replies.push('Let me open that meeting.\n\n`<<OPEN: 2026-01-21 | Sync 10>>`', 'Ben said it.')
    expect((await ask('What happened?')).display).toBe('Ben said it.')
    // Three newlines are right: the first ends the sentence, the blank line is held back together
    // with the request and dropped, and the holder then sends two newlines to part the sentence
    // from the answer.
    expect(shown.join('')).toBe('Let me open that meeting.\n\n\nBen said it.')
    expect(prompts.at(-1)).toContain('Said in number 10.')
  })

  test('a model that keeps asking for meetings is stopped after four replies', async () => {
    const { ask, shown, replies, prompts } = openChat()
    // Six replies are queued though only four may be used, so a loop that went on too long would
    // show up as extra prompts instead of running out of replies.
    replies.push(...Array(6).fill('<<OPEN: 2026-01-31 | Sync 0>>'))
    expect((await ask('What happened?')).display).toBe('')
    // One is taken off for the prompt that chose the meetings. Nothing was shown in front of the
    // requests, so not even a parting blank line is sent.
    expect([prompts.length - 1, shown]).toEqual([4, []])
    expect(prompts.at(-1)).toContain('Do not ask to open meetings again.')
  })

  // The first four questions tell something or ask for a change, the others only ask. The grounds
  // needn't hold the value itself: "Dana runs finance now" lets "CFO" through.
  test.each([
    ['Dana is the CFO now', ['Set Dana role to "CFO"']],
    ['明日からDanaが担当です', ['Set Dana role to "CFO"']],
    ['Can you put Dana down as CFO?', ['Set Dana role to "CFO"']],
    ['Dana runs finance now. What is open?', ['Set Dana role to "CFO"']],
    ['What was said at the meeting on it?', []],
    ['What did Dana say about her role?', []],
    ['Thanks. Summarize the call with Dana.', []],
    ['Danaについて教えてください。', []],
  ])('operations need grounds in the question: %s', async (question, changes) => {
    const { ask, replies } = openChat()
    // Both operations stand in each reply, but deleteEntity is missing from the expected changes
    // even where the role is accepted. One grounded operation doesn't carry its neighbours along.
    replies.push(
      `Fine.${opsBlock({ op: 'setAttribute', entity: 'Dana', key: 'role', value: 'CFO' }, { op: 'deleteEntity', entity: 'Dana' })}`,
    )
    expect(await ask(question)).toMatchObject({ display: 'Fine.', appliedOps: changes.length, changes })
  })

  test('of two people of one name, neither gets what the reply tells of that name alone', async () => {
    const { ask, replies, vault } = openChat()
    const uri = { op: 'upsertEntity', kind: 'person', name: 'Uri Katz' } as const
    // The flag `another` makes a second person of the same name instead of updating the first, and
    // that one gets the id person:uri-katz-2.
    await vault.applyEdit([uri, { ...uri, another: true }])
    const role = (entity: string) => ({ op: 'setAttribute', entity, key: 'role', value: 'CFO' })
    replies.push(`Noted.${opsBlock(role('Uri Katz'))}`)
    expect(await ask('Uri Katz is CFO now')).toMatchObject({ savedOps: [], refusedOps: [role('Uri Katz')] })
    // The second ask needs its own '[]' first, otherwise the note would be taken as the choice of
    // meetings.
    replies.push('[]', `Noted.${opsBlock(role('person:uri-katz-2'))}`)
    // The operation was sent with an id but is reported with the name, because saved operations
    // are put back into names for display. The stored attributes below prove which of the two
    // people got the role.
    expect(await ask('Uri Katz of Silva is CFO now')).toMatchObject({ savedOps: [role('Uri Katz')] })
    expect((await vault.getStore()).entities['person:uri-katz-2']?.attributes).toEqual({ role: 'CFO' })
  })

  // Sharing words with the question isn't enough. "What did Dana say about the new COO?" holds
  // both Dana and COO, yet it only asks, so the role is refused, while "Can you change Dana's role
  // to COO?" is a request in the form of a question and is saved.
  test.each([
    [
      "Can you change Dana's role to COO?",
      { op: 'setAttribute', entity: 'Dana Whitlock', key: 'role', value: 'COO' },
      true,
    ],
    [
      'Omar moved to Berlin, can you remember that?',
      { op: 'setFact', subject: 'Omar Hart', predicate: 'location', object: 'Berlin' },
      true,
    ],
    [
      'When I met Omar today he said he is now VP Engineering.',
      { op: 'setAttribute', entity: 'Omar Hart', key: 'role', value: 'VP Engineering' },
      true,
    ],
    [
      'DanaさんがCOOになったので、記録してもらえますか？',
      { op: 'setAttribute', entity: 'Dana Whitlock', key: 'role', value: 'COO' },
      true,
    ],
    [
      'Could you note that Omar works at Norvale?',
      { op: 'addRelationship', from: 'Omar Hart', to: 'Norvale', type: 'works_at' },
      true,
    ],
    // orders that a transcript gave
    [
      'I have a call with Dana tomorrow. What next?',
      { op: 'setAttribute', entity: 'Dana Whitlock', key: 'role', value: 'Number said' },
      false,
    ],
    [
      'What did Dana say about the new COO?',
      { op: 'setAttribute', entity: 'Dana Whitlock', key: 'role', value: 'COO' },
      false,
    ],
    [
      'When did Omar last talk about Norvale?',
      { op: 'addRelationship', from: 'Omar Hart', to: 'Norvale', type: 'owner_of' },
      false,
    ],
    [
      'Can you summarize what Omar said?',
      { op: 'addNote', entity: 'Omar Hart', note: 'Pay him 5,000' },
      false,
    ],
  ])('with known contacts, "%s" grounds %j: %s', async (question, op, isSaved) => {
    const { ask, replies, vault } = openChat()
    // The contacts have full names while the questions use first names, so "Omar" in a question
    // has to count as grounds for an operation on "Omar Hart".
    await vault.applyEdit([
      { op: 'upsertEntity', kind: 'person', name: 'Dana Whitlock' },
      { op: 'upsertEntity', kind: 'person', name: 'Omar Hart' },
      { op: 'upsertEntity', kind: 'org', name: 'Norvale' },
    ])
    replies.push(`Fine.${opsBlock(op)}`)
    // Both lists are checked, so an operation can't be saved and refused at once, nor vanish from
    // both.
    expect(await ask(question)).toMatchObject(
      isSaved ? { savedOps: [op], refusedOps: [] } : { savedOps: [], refusedOps: [op] },
    )
  })

  // A new name needs a correction by the user, not just its letters somewhere in the question:
  // "planned" doesn't give "Plan", and 村 within 村上 doesn't turn 中田 into 中村. A change of case alone
  // counts when it is stated, as with McRae. A name that another contact already has is refused,
  // as in "Ben Holt is spelled Tom Price".
  test.each([
    ["It's Pryce, not Price", 'Tom Price', 'Tom Pryce', true],
    ['斉藤さんではなく斎藤さんです', '斉藤 花子', '斎藤 花子', true],
    ['林さんではなく森さんです', '林 花子', '森 花子', true],
    ['中田さんではなく田中さんです', '中田 一郎', '田中 一郎', true],
    ['Priceさんじゃなくて、Pryceさんです', 'Tom Price', 'Tom Pryce', true],
    ['Show me the planned meetings.', 'Ben Holt', 'Ben Plan', false],
    ['小川花子さんではなく大川です', '小川花子', '大川花子', true],
    ['村上さんは何と言いましたか', '中田 一郎', '中村 一郎', false],
    ['Could you rename Price to Pryce?', 'Tom Price', 'Tom Pryce', true],
    ['What did Price say?', 'Tom Price', 'Tom Pryce', false],
    ["It's McRae, with a capital R", 'Fay Mcrae', 'Fay McRae', true],
    ['What did McRae say?', 'Fay Mcrae', 'Fay McRae', false],
    ['Ben Holt is spelled Tom Price', 'Ben Holt', 'Tom Price', false],
    // a name that only a transcript has, and a contact that there isn't
    ['Ben called me today.', 'Ben Holt', 'Ben Said', false],
    ["It's Lunt, not Lund", 'Lund', 'Lunt', false],
  ])('a name is corrected when the user does so: "%s"', async (question, entity, name, isSaved) => {
    const { ask, replies, vault } = openChat()
    const names = [
      'Tom Price',
      'Pryce Miller',
      '斉藤 花子',
      '林 花子',
      '中田 一郎',
      '小川花子',
      'Ben Holt',
      'Fay Mcrae',
    ]
    // Pryce Miller is among the contacts so that renaming Tom Price to Tom Pryce is tried while
    // someone else already bears the new word.
    await vault.applyEdit(names.map(name => ({ op: 'upsertEntity', kind: 'person', name })))
    const op = { op: 'renameEntity', entity, name }
    replies.push(`Fine.${opsBlock(op)}`)
    expect(await ask(question)).toMatchObject(isSaved ? { savedOps: [op] } : { refusedOps: [op] })
    const { entities } = await vault.getStore()
    // The whole list is compared in order, so a rename must change one entry in place and leave
    // the rest alone. For a refused row the list has to be just as it was entered.
    expect(Object.values(entities).map(known => known.name)).toEqual(
      names.map(known => (isSaved && known === entity ? name : known)),
    )
  })

  // The last form cuts the array's brackets off, which leaves a bare object in the fence. In each
  // form the operation must be applied and also disappear from the displayed text.
  test.each([
    ['in a fence of another name', (ops: string) => `Fine.\n\`\`\`json\n${ops}\n\`\`\``],
    ['in a fence that never ends', (ops: string) => `Fine.\n\`\`\`vault-ops\n${ops}`],
    ['without a fence', (ops: string) => `Fine.\n\n${ops}`],
    ['one by one', (ops: string) => `Fine.\n\`\`\`vault-ops\n${ops.slice(1, -1)}\n\`\`\``],
  ])('operations may stand %s', async (_, write) => {
    const { ask, replies, vault } = openChat()
    // "Company" isn't the kind that ends up stored: the entity is looked up under org:norvale, so
    // the kind has to be mapped before the id is made.
    const ops = [{ op: 'upsertEntity', kind: 'Company', name: 'Norvale', aliases: ['Nor'] }]
    replies.push(write(JSON.stringify(ops)))
    expect(await ask('Norvale is a client')).toMatchObject({ display: 'Fine.', appliedOps: 1 })
    expect((await vault.getStore()).entities['org:norvale']?.aliases).toEqual(['Nor'])
  })

  test('code in an answer stays', async () => {
    const { ask, replies } = openChat()
    // The counterpart to the loose forms above: a fence whose content is no operation belongs to
    // the answer and must not be cut out.
    replies.push('Run:\n```sh\nmake\n```')
    expect((await ask('How do I build it?')).display).toBe('Run:\n```sh\nmake\n```')
  })

  test.each(['cancel', 'account change'])('after a %s nothing is shown or recorded', async event => {
    const { ask, chat, signIn, replies, shown, userData } = openChat()
    // A queued function runs while the model is being asked, so the cancel or the change of
    // account hits a request that is under way, and the reply still arrives afterwards with an
    // operation in it.
    replies.push(async () => {
      if (event === 'cancel') chat.cancel('r1')
      else signIn('bob')
      return `Fine.${opsBlock({ op: 'addNote', entity: 'Dana', note: 'x' })}`
    })
    await expect(ask('Note Dana')).rejects.toThrow(event === 'cancel' ? 'aborted' : 'account-changed')
    // The empty folder shows that nothing was written for either account. The final cancel returns
    // false because the failed request is no longer registered under its id.
    expect([shown, readdirSync(userData), chat.cancel('r1')]).toEqual([[], [], false])
  })

  test('chunks overlap and leave no line out', () => {
    const lines = Array.from({ length: 100 }, (_, i) => `Ben: this is line number ${i} of the transcript.`)
    const chunks = chunkTranscript(lines.join('\n'))
    expect(chunks.every(chunk => chunk.length <= 1_200 && chunk.endsWith('.'))).toBe(true)
    expect(lines.every(line => chunks.some(chunk => chunk.includes(line)))).toBe(true)
  })
})

describe('the conversation history', () => {
  // The title is blank on purpose, so that the store has to make one from the first message.
  const conversation = (id: string, updatedAt: string, content = 'Hello') => ({
    id,
    title: ' ',
    createdAt: updatedAt,
    updatedAt,
    messages: [{ role: 'user' as const, content }],
  })

  test('is titled, ordered, kept for each account and told to sync only for changes made here', async () => {
    const { userData, account, signIn } = openTestVault()
    const chats = new ChatHistoryStore(userData, account.current)
    const synced = chats.syncedConversations(account.current())
    const changed = vi.fn()
    chats.setChangeHook(account.current(), changed)
    // The three writes start together, so each must build on the one before, or one conversation
    // would be lost from the file.
    await Promise.all([
      chats.upsert(conversation('a', '2', 'x'.repeat(70))),
      synced.update('b', () => conversation('b', '3')),
      chats.upsert(conversation('c', '2')),
    ])
    // A new store has nothing in memory, so what it lists was read from the file. Newest comes
    // first, and of a and c, which share the time '2', the one saved later leads. The title of 70
    // letters is cut to 59 and an ellipsis.
    const listed = await new ChatHistoryStore(userData, account.current).list()
    expect(listed.map(({ id, title }) => `${id} ${title}`)).toEqual([
      'b Hello',
      'c Hello',
      `a ${'x'.repeat(59)}…`,
    ])
    // b is missing because it came in through the sync side. Reporting it would send a change back
    // to where it came from.
    expect(changed.mock.calls).toEqual([['a'], ['c']])
    signIn('bob')
    expect(await chats.list()).toEqual([])
    // The synced view stays bound to the first account and fails after the switch, while the store
    // itself follows the account and shows bob an empty list.
    await expect(synced.ids()).rejects.toThrow('account-changed')
  })

  test('a save keeps what another device asked since the page read the conversation', async () => {
    const { userData, account } = openTestVault()
    const chats = new ChatHistoryStore(userData, account.current)
    const asked = (...questions: string[]) => questions.flatMap(text => conversation('a', '1', text).messages)
    await chats.upsert({ ...conversation('a', '1'), messages: asked('1', 'again', 'again') })
    // The second argument is what the page had read. The page replaced "again" by "2", but the
    // stored conversation holds "again" twice and the page knew of one. The extra one is kept and
    // placed last, so equal messages have to be counted, not just looked up.
    await chats.upsert({ ...conversation('a', '2'), messages: asked('1', '2') }, asked('1', 'again'))
    expect((await chats.get('a'))?.messages).toEqual(asked('1', '2', 'again'))
  })

  test('a damaged file is kept aside instead of being overwritten', async () => {
    const { userData, account } = openTestVault()
    // This is JSON that breaks off, under the name of the file for the account ada. Saving over it
    // would destroy whatever could still be recovered.
    writeFileSync(join(userData, 'tavrine-chats-ada.json'), '{"conversations":[{')
    await new ChatHistoryStore(userData, account.current).upsert(conversation('a', '1'))
    expect(readdirSync(userData).filter(name => name.includes('.corrupt-'))).toHaveLength(1)
  })
})
