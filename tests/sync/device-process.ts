/*
 * Opens one device in the folder given as an argument, then carries out the commands that the
 * parent process sends as messages and answers each with its result. Its requests pass through a
 * fetch that loses, delays or repeats them, depending on a network state that setNetwork changes.
 * Commands that stand for a user's edit return an Act, which says what was touched and which value
 * it got. The contents command reduces the device to text that can be compared with another
 * device. An empty message says that the device is ready, and a closed channel ends the process.
 */
import { createHash } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { MeetingData } from '../../common/meeting.ts'
import { writtenSummary } from '../../main/library/meeting-folder.ts'
import { automatically } from '../../main/memory/db/automatic.ts'
import type { ItemRow } from '../../main/memory/db/row-types.ts'
import { repeatCommitment } from '../../main/memory/extraction/apply/commitment-matching.ts'
import { type ApplyContext, startRun } from '../../main/memory/extraction/apply/run.ts'
import { deleteItemRows, type ItemRowPatch, insertItem, updateItemRow } from '../../main/memory/rows/items.ts'
import { getNoteRow, purgeNotes, updateNoteRow } from '../../main/memory/rows/notes.ts'
import { canonicalJson } from '../../main/sync/records/canonical-json.ts'
import { openDevice } from './device.ts'
import { shiftClock } from './device-clock.ts'
import { seededRandom } from './seeded-random.ts'

// One device of the convergence run, as a process of its own so that it can really be killed.

const [folder = '', port, clock, seed] = process.argv.slice(2)
// Comes before the device is opened, so that the times it takes from Date while running carry the
// offset.
shiftClock(Number(clock))
/**
 * Picks, network faults and delays all draw from this one sequence, so what a command picks also
 * depends on how many requests went out before it.
 */
const random = seededRandom(Number(seed))
/**
 * Requests that were put off. Switching the network to good waits for them, so that none of them
 * reaches the backend after that.
 */
const lateRequests: Array<Promise<unknown>> = []
let network: 'good' | 'flaky' | 'offline' = 'flaky'

/**
 * One draw decides the fate of a flaky request. From 0.2 it is sent normally, from 0.15 it is sent
 * now and again later, from 0.1 it is only sent later while the caller sees a failure, from 0.05
 * it is sent but its answer is dropped, and below that nothing is sent. A draw of 0.17 thus queues
 * a late copy and still returns the answer of the first.
 */
const unreliableFetch: typeof fetch = async (url, init) => {
  const send = () => fetch(url, init)
  // Reads the answer to its end, so that the promise settles only when the exchange is over.
  // Errors are swallowed here because nobody may be waiting for the promise when it fails.
  const sendLate = () =>
    lateRequests.push(
      sleep(random() * 300)
        .then(send)
        .then(response => response.text())
        .catch(() => {}),
    )
  // The object is built anew for each request, so a number is drawn in every state. The 1 lands in
  // the range that sends at once and the 0 in the one that only throws.
  const dice = { good: 1, flaky: random(), offline: 0 }[network]
  if (dice >= 0.2) return send()
  if (dice >= 0.1) sendLate()
  // repeated, late, answered into the void, or never sent
  if (dice >= 0.15) return send()
  // Waits for the full answer first, so the backend has handled the request by the time the caller
  // is told that it failed.
  if (dice >= 0.05 && dice < 0.1) await (await send()).text()
  // The same kind of error that fetch itself throws when the network fails.
  throw new TypeError('fetch failed')
}

const device = openDevice(folder, Number(port), { fetch: unreliableFetch })
const { recordings, trash, db, vault, memory, sync } = device
// This and the next call are awaited before the message listener exists, so no command runs ahead
// of them.
await recordings.unfinished.recoverOrphanedPartials()
await trash.list()

/**
 * A draw of 0.7 from three entries gives index 2. An empty list gives undefined, which the
 * commands take as nothing to do.
 */
const pick = <T>(list: T[]): T | undefined => list[Math.floor(random() * list.length)]
const aMeeting = async () => pick(await recordings.getMeetingsList())?.id
const aNote = () => pick(db.column('SELECT id FROM notes'))
/**
 * A null parameter makes the condition id = id, which lets every row through. The fixed order
 * keeps a pick from depending on how the rows are stored.
 */
const anItem = (id?: string) =>
  pick(db.all<ItemRow>('SELECT * FROM items WHERE id = COALESCE(?, id) ORDER BY id', id))
const people = async () => Object.values((await vault.getStore()).entities)

/** What a user did to one thing, such as a title: the value that they gave it, and the one that they saw before. */
export interface Act {
  /**
   * A kind and an id, such as "title id-12". Acts on the same value share it: newMeeting and
   * renameMeeting both use the title of the meeting.
   */
  thing: string
  made: string
  /**
   * Left out by acts that record no earlier value, such as newMeeting and editNote.
   */
  on?: string
}

/**
 * Runs an edit on the meeting as it is shown at this moment. An edit that throws is forgiven if
 * the meeting has gone meanwhile; if it is still there, the error goes on to the caller.
 */
async function editMeeting(
  given: string | undefined,
  edit: (id: string, shown: MeetingData) => Promise<Act | undefined>,
): Promise<Act | undefined> {
  const id = given ?? (await aMeeting())
  const shown = id && (await recordings.getMeetingData(id))
  // a sync that runs may have just taken the meeting away, and then nothing was saved
  const isGone = async () => !id || !(await recordings.findMeeting(id))
  const act =
    id && shown
      ? await edit(id, shown).catch(async error => {
          if (!(await isGone())) throw error
        })
      : undefined
  // Even an edit that succeeded yields no act when the meeting was taken away right after it,
  // since its value can't be expected anywhere then.
  return act && !(await isGone()) ? act : undefined
}

/** What the user sets goes to one field, and the item counts as theirs from then on. */
function editItem(id: string | undefined, field: 'statement' | 'valid_to' | 'due_date', patch: ItemRowPatch) {
  const item = anItem(id)
  if (!item) return
  const made = { ...patch, origin: 'user_stated', sticky: true } as const
  const edited = updateItemRow(db, item.id, made)
  // Takes the new value from the row that the update returned, not from the patch. String turns an
  // empty date into the text "null", so both sides can be compared as text.
  return { thing: `${field} ${item.id}`, made: String(edited?.[field]), on: String(item[field]) }
}

async function meetingContents(id: string) {
  const data = await recordings.getMeetingData(id)
  // An empty path fails to read just like a lost file does. Both give null, which shows up as
  // 'none' below instead of a hash.
  const audio = await readFile(data?.audio_path ?? '').catch(() => null)
  return {
    title: data?.metadata.title,
    speakers: data?.metadata.speakers.map(({ label }) => label),
    lines: data?.utterances.map(({ text }) => text),
    summary: writtenSummary(data?.summary ?? null),
    chat: (await recordings.loadChat(id)).map(({ content }) => content),
    sound: audio ? createHash('sha1').update(audio).digest('hex') : 'none',
  }
}

async function setAsideIn(folder: string): Promise<string> {
  // a sync that runs may have just taken the meeting away
  const names = await readdir(folder).catch(() => [])
  const copies = names.filter(name => name.startsWith('transcript.replaced-'))
  return (await Promise.all(copies.map(name => readFile(join(folder, name), 'utf8')))).join()
}

/** Each picks something at random unless it is told which. */
export const commands = {
  async newMeeting(word: string): Promise<Act> {
    // Words need a dash: "w-12" gives the id "id-12". New notes and learned items get their ids in
    // the same way.
    const id = `id-${word.split('-')[1]}`
    await device.saveMeeting(id, word, Buffer.from(`ID3${word.repeat(400)}`))
    return { thing: `title ${id}`, made: word }
  },
  renameMeeting: (word: string, of?: string) =>
    editMeeting(of, async (id, { metadata }) => {
      await recordings.updateMeetingTitle(id, word)
      return { thing: `title ${id}`, made: word, on: metadata.title }
    }),
  nameSpeaker: (word: string, of?: string) =>
    editMeeting(of, async (id, { metadata }) => {
      // Meetings made by saveMeeting have two speakers with the ids 0 and 1, so the number serves
      // as the id and as the index into the labels.
      const speaker = pick([0, 1]) as number
      await recordings.updateSpeakerLabel(id, speaker, word)
      return { thing: `speaker ${id} ${speaker}`, made: word, on: metadata.speakers[speaker]?.label }
    }),
  correctLine: (word: string, of?: string) =>
    editMeeting(of, async (id, read) => {
      const { utterances, metadata } = read
      // Every line gets the word, so the first line alone is enough to tell what stood there
      // before.
      const lines = utterances.map(line => ({ ...line, text: word, textEdited: true as const }))
      await recordings.updateTranscript(id, lines, metadata.speakers, {}, { read })
      return { thing: `line ${id}`, made: word, on: utterances[0]?.text }
    }),
  // The word is part of the thing, so no question counts as replacing another one.
  askInChat: (word: string, of?: string) =>
    editMeeting(of, async id => {
      const read = await recordings.loadChat(id)
      await recordings.saveChat(id, [...read, { role: 'user', content: word }], read)
      return { thing: `chat ${id} ${word}`, made: word }
    }),
  /** The application writes a missing summary by itself. */
  openMeeting: (word: string, of?: string) =>
    editMeeting(of, async (id, { summary }) => {
      // Not something the user did, so no act is returned for it.
      if (!writtenSummary(summary)) await recordings.updateSummary(id, `Summary ${word}`)
      return undefined
    }),
  /** Returns what the user saw of the meeting. */
  async deleteMeeting(_word?: string, of?: string): Promise<Act | undefined> {
    const id = of ?? (await aMeeting())
    const folder = id && (await recordings.getMeetingFolderPath(id))
    // Read before the deletion, together with the transcripts that were set aside, so that words
    // which went with the meeting can be accounted for.
    const shown = folder && JSON.stringify(await meetingContents(id)) + (await setAsideIn(folder))
    // Reading took a while, and a sync may have removed the meeting in that time. Then the
    // deletion wasn't made here.
    if (!shown || !(await recordings.findMeeting(id))) return undefined
    await device.deleteMeeting(id)
    return { thing: `deleted ${id}`, made: shown }
  },
  async restoreMeeting(_word?: string, of?: string): Promise<Act | undefined> {
    const id = of ?? pick(await trash.list())?.id
    const isBack =
      id &&
      (await trash.restore(id).then(
        () => true,
        () => false,
      ))
    // the answer may have got lost on the way back
    return id ? { thing: `${isBack ? 'restored' : 'triedToRestore'} ${id}`, made: id } : undefined
  },
  newNote(word: string): Act {
    const id = `id-${word.split('-')[1]}`
    device.writeNote(id, `${word}.`)
    return { thing: `note ${id}`, made: word }
  },
  editNote(word: string, of?: string): Act | undefined {
    const id = of ?? aNote()
    // Adds to the text instead of replacing it, so the words of earlier edits stay in the note.
    if (id) device.writeNote(id, `${getNoteRow(db, id)?.text} ${word}.`)
    return id ? { thing: `note ${id}`, made: word } : undefined
  },
  /** Returns the text that went with it. */
  deleteNote(_word?: string, of?: string): Act | undefined {
    const note = getNoteRow(db, of ?? aNote() ?? '')
    if (note) purgeNotes(db, [note.id])
    return note && { thing: `deletedNote ${note.id}`, made: note.text }
  },
  pinNote(word: string, of?: string): Act | undefined {
    const note = getNoteRow(db, of ?? aNote() ?? '')
    // Turns the pin around whatever the word is; the word only marks the act.
    if (note) updateNoteRow(db, note.id, { pinned: !note.pinned, baseUpdatedAt: note.updated_at })
    return note && { thing: `pin ${note.id}`, made: word }
  },
  /** A promise as a meeting brings it. */
  learnItem(word: string): Act {
    const [id, now] = [`id-${word.split('-')[1]}`, new Date().toISOString()]
    const learned = {
      origin: 'ai_inferred',
      sticky: false,
      confidence: 0.5,
      createdBy: 'extraction:',
    } as const
    const promise = {
      kind: 'commitment',
      epistemic: 'fact',
      predicate: 'commitment',
      status: 'active',
    } as const
    const row = { ...learned, ...promise, id, subjectId: '', statement: word, observedAt: now }
    // Goes through automatically, as in hearItem, while the user's own edits in editItem write
    // directly.
    automatically(() => insertItem(db, row))
    return { thing: `statement ${id}`, made: word }
  },
  /** Another meeting repeats a promise, with a date. */
  hearItem(word: string, of?: string): Act | undefined {
    const item = anItem(of)
    // Only these two fields are filled in. Code under repeatCommitment that reads another one
    // would get undefined here.
    const ctx = { db, lang: 'en' } as ApplyContext
    if (item)
      automatically(() => {
        repeatCommitment(startRun(ctx), item, [], `heard ${word}`)
        // Builds on the confidence read above and stops at 1: 0.5 becomes 0.6, and 0.95 becomes 1.
        updateItemRow(db, item.id, { confidence: Math.min(1, item.confidence + 0.1) })
      })
    return undefined
  },
  correctItem: (word: string, of?: string) => editItem(of, 'statement', { statement: word }),
  // The word takes the place of a date, here and in moveItem, so a value can be traced to the
  // command that set it.
  tickItem: (word: string, of?: string) => editItem(of, 'valid_to', { status: 'completed', validTo: word }),
  moveItem: (word: string, of?: string) => editItem(of, 'due_date', { dueDate: word }),
  /** Returns what went with it. */
  deleteItem(_word?: string, of?: string): Act | undefined {
    const item = anItem(of)
    if (item) deleteItemRows(db, [item.id])
    return item && { thing: `deletedItem ${item.id}`, made: JSON.stringify(item) }
  },
  async askHome(word: string): Promise<Act> {
    const now = new Date().toISOString()
    // The id is fixed, so what is asked on different devices belongs to one conversation.
    const shown = (await device.chats.get('home')) ?? { id: 'home', title: '', createdAt: now, messages: [] }
    const exchange = [
      { role: 'user' as const, content: word },
      { role: 'assistant' as const, content: 'No meeting tells.' },
    ]
    const messages = [...shown.messages, ...exchange]
    await device.chats.upsert({ ...shown, updatedAt: now, messages }, shown.messages)
    return { thing: `home ${word}`, made: word }
  },
  async newPerson(word: string): Promise<Act> {
    await device.editContacts({ op: 'upsertEntity', kind: 'person', name: word })
    return { thing: `contact ${word}`, made: word }
  },
  async editPerson(word: string, of?: string): Promise<Act | undefined> {
    const entity = of ?? pick(await people())?.id
    // The word is the key as well as the value, so two edits of one person don't overwrite each
    // other.
    if (entity) await device.editContacts({ op: 'setAttribute', entity, key: word, value: word })
    return entity ? { thing: `contact ${word}`, made: word } : undefined
  },
  async mergePeople() {
    // Both picks can hit the same person, and then nothing is merged.
    const [from, into] = [pick(await people())?.id, pick(await people())?.id]
    if (from && into && from !== into) await device.editContacts({ op: 'mergeEntities', from, into })
  },
  /** Goes on behind the next commands. */
  startSync() {
    // Neither sync is awaited, so the command answers at once and the next ones run while data
    // still move.
    sync.pullAll().catch(() => {})
    void memory.engine.sync()
  },
  async sync() {
    // Waits for both even if one fails, and passes no failure on, as failures are normal on a bad
    // network.
    await Promise.allSettled([device.syncMeetings(), memory.engine.sync()])
  },
  async setNetwork(state: string) {
    network = state as typeof network
    if (network === 'good') await Promise.all(lateRequests)
  },
  async contents() {
    const meetings: Record<string, Awaited<ReturnType<typeof meetingContents>>> = {}
    const setAside: string[] = []
    for (const { id, folder_path } of await recordings.getMeetingsList()) {
      meetings[id] = await meetingContents(id)
      setAside.push(await setAsideIn(folder_path))
    }
    // Keyed by id, so the order in which the rows are stored makes no difference.
    const notes = Object.fromEntries(
      db.all('SELECT id, title, text, pinned FROM notes').map(note => [note.id, note]),
    )
    const items = Object.fromEntries(
      db
        .all('SELECT id, statement, status, valid_to, due_date, sticky, confidence FROM items')
        .map(item => [item.id, item]),
    )
    const chats = { home: (await device.chats.get('home'))?.messages.map(({ content }) => content) ?? [] }
    const contacts = (await vault.getStore()).entities
    return {
      shared: canonicalJson({ meetings, notes, items, chats, contacts }),
      /** Transcripts that lost, which stay on the device where that happened. */
      setAside: setAside.join(),
      pending: memory.status().pending,
    }
  },
}

process.on('message', async ([name, ...given]: [keyof typeof commands, string, string?]) => {
  // the triggers have the system's clock
  db.run('INSERT OR REPLACE INTO sync_clock VALUES (1, ?)', new Date().toISOString())
  // Messages are not queued here. One that comes while a command is still waiting starts right
  // away, so a parent that needs an order has to wait for each result.
  process.send?.({ result: await commands[name](...given) })
})
process.on('disconnect', () => process.exit())
process.send?.({})
