import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { getNoteRow, purgeNotes } from '../../main/memory/rows/notes.ts'
import { canonicalJson } from '../../main/sync/records/canonical-json.ts'
import { openDevice } from './device.ts'
import { seededRandom } from './seeded-random.ts'

// One device of the convergence run, as a process of its own so that it can really be killed.

const [folder = '', port, seed] = process.argv.slice(2)
const random = seededRandom(Number(seed))
const lateRequests: Array<Promise<unknown>> = []
let network: 'good' | 'flaky' | 'offline' = 'flaky'

const unreliableFetch: typeof fetch = async (url, init) => {
  const send = () => fetch(url, init)
  const sendLate = () =>
    lateRequests.push(
      sleep(random() * 300)
        .then(send)
        .then(response => response.text())
        .catch(() => {}),
    )
  const dice = { good: 1, flaky: random(), offline: 0 }[network]
  if (dice >= 0.2) return send()
  if (dice >= 0.1) sendLate()
  // repeated, late, answered into the void, or never sent
  if (dice >= 0.15) return send()
  if (dice >= 0.05 && dice < 0.1) await (await send()).text()
  throw new TypeError('fetch failed')
}

const device = openDevice(folder, Number(port), { fetch: unreliableFetch })
const { recordings, trash, db, vault, memory, sync } = device
await recordings.recoverOrphanedPartials()
await trash.list()

const pick = <T>(list: T[]): T | undefined => list[Math.floor(random() * list.length)]
const aMeeting = async () => pick(await recordings.getMeetingsList())?.id
const aNote = () => pick(db.column('SELECT id FROM notes'))
const people = async () => Object.values((await vault.getStore()).entities)

/** An edit returns the id of what it changed, if there was anything to change. */
export const commands = {
  async newMeeting(word: string) {
    await device.saveMeeting(`id-${word.split('-')[1]}`, word, Buffer.from(`ID3${word.repeat(400)}`))
    return `id-${word.split('-')[1]}`
  },
  async renameMeeting(word: string) {
    const id = await aMeeting()
    if (id) await recordings.updateMeetingTitle(id, word)
    return id
  },
  async deleteMeeting() {
    const id = await aMeeting()
    if (id) await device.deleteMeeting(id)
    return id
  },
  async restoreMeeting() {
    const id = pick(await trash.list())?.id
    if (id) await trash.restore(id).catch(() => {})
    return id
  },
  newNote(word: string) {
    device.writeNote(`id-${word.split('-')[1]}`, `${word}.`)
    return `id-${word.split('-')[1]}`
  },
  editNote(word: string) {
    const id = aNote()
    if (id) device.writeNote(id, `${getNoteRow(db, id)?.text} ${word}.`)
    return id
  },
  /** Returns the text that went with it. */
  deleteNote() {
    const note = getNoteRow(db, aNote() ?? '')
    if (note) purgeNotes(db, [note.id])
    return note && `${note.id} ${note.text}`
  },
  newPerson: (word: string) => device.editContacts({ op: 'upsertEntity', kind: 'person', name: word }),
  async editPerson(word: string) {
    const entity = pick(await people())?.id
    if (entity) await device.editContacts({ op: 'setAttribute', entity, key: word, value: word })
  },
  async mergePeople() {
    const [from, into] = [pick(await people())?.id, pick(await people())?.id]
    if (from && into && from !== into) await device.editContacts({ op: 'mergeEntities', from, into })
  },
  /** Goes on behind the next commands. */
  startSync() {
    sync.pullAll().catch(() => {})
    void memory.engine.sync()
  },
  async sync() {
    await Promise.allSettled([device.syncMeetings(), memory.engine.sync()])
  },
  async setNetwork(state: string) {
    network = state as typeof network
    if (network === 'good') await Promise.all(lateRequests)
  },
  async contents() {
    const meetings: Record<string, { title?: string; sound: string }> = {}
    for (const { id } of await recordings.getMeetingsList()) {
      const data = await recordings.getMeetingData(id)
      const audio = await readFile(data?.audio_path ?? '').catch(() => null)
      meetings[id] = {
        title: data?.metadata.title,
        sound: audio ? createHash('sha1').update(audio).digest('hex') : 'none',
      }
    }
    const notes = Object.fromEntries(db.all('SELECT id, title, text FROM notes').map(note => [note.id, note]))
    const contacts = (await vault.getStore()).entities
    return {
      shared: canonicalJson({ meetings, notes, contacts }),
      pending: memory.status().pending,
    }
  },
}

process.on('message', async ([name, word]: [keyof typeof commands, string]) => {
  process.send?.({ result: await commands[name](word) })
})
process.on('disconnect', () => process.exit())
process.send?.({})
