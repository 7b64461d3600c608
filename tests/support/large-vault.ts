/*
 * Fills an identity store with made-up organisations, people and meetings in the sizes asked for.
 * People and organisations come first, since the meetings write their ids into the people who
 * attend; the links and facts come last, because each fact names its person's first meeting. Names
 * and attendance follow from the index alone, while meeting ids and dates differ from run to run.
 */
import {
  emptyVaultStore,
  type VaultEntity,
  type VaultEntityKind,
  type VaultStore,
} from '../../common/identity/vault-store.ts'
import type { MeetingIndexEntry } from '../../common/meeting.ts'

const FIRST =
  'Anna Ben Carla Dmitri Emi Farid Greta Hiro Ines Joan Kenji Lena Mateo Nora Omar Priya Quinn Rosa Sven Tomoko'.split(
    ' ',
  )
const LAST = 'Berg Diaz Ito Khan Lind Mori Novak Okafor Rossi Sato'.split(' ')

/** An identity store in which every meeting has the user and four others, and every person three facts. */
export function largeVault(
  contactCount: number,
  meetingCount: number,
): { store: VaultStore; meetings: MeetingIndexEntry[] } {
  const at = new Date().toISOString()
  const store = emptyVaultStore(at)
  // The id comes from the name, so an equal name of the same kind would replace the earlier
  // entity: "Berg Shipping 0" becomes "org:berg-shipping-0".
  const add = (
    kind: VaultEntityKind,
    name: string,
    id = `${kind}:${name.toLowerCase().replaceAll(' ', '-')}`,
  ): VaultEntity => {
    store.entities[id] = {
      id,
      kind,
      name,
      aliases: [],
      attributes: {},
      notes: '',
      meetingIds: [],
      attendedMeetingIds: [],
      createdAt: at,
      updatedAt: at,
    }
    return store.entities[id]
  }
  const pick = <Item>(items: Item[], i: number) => items[i % items.length] as Item
  const self = add('person', 'Me', 'person:self')
  // One contact in twenty is an organisation, with fractions cut off: 50 contacts give 2
  // organisations and 48 people. It takes at least 20 contacts, or the people have nowhere to work
  // and the last loop fails.
  const orgs = Array.from({ length: contactCount / 20 }, (_, i) =>
    add('org', `${pick(LAST, i)} Shipping ${i}`),
  )
  // The number at the end keeps names apart once the lists repeat: person 27 is "Hiro Novak27".
  const people = Array.from({ length: contactCount - orgs.length }, (_, i) =>
    add('person', `${pick(FIRST, i)} ${pick(LAST, i % 7)}${i}`),
  )

  const meetings = Array.from({ length: meetingCount }, (_, i): MeetingIndexEntry => {
    const id = crypto.randomUUID()
    // The set keeps anyone from being entered twice. Meeting 5 draws people 5, 10, 11 and 38;
    // meeting 0 draws 0, 0, 1 and 3, which leaves three.
    const present = [self, ...new Set([i % 37, i * 2, i * 2 + 1, i * 7 + 3].map(n => pick(people, n)))]
    for (const person of present) {
      person.meetingIds.push(id)
      person.attendedMeetingIds?.push(id)
    }
    // Each meeting is 8 hours and 20 minutes older than the one before, so a person's first
    // meeting id is the newest.
    return {
      id,
      title: `Weekly planning of the harbour project ${i}`,
      date: new Date(Date.now() - i * 3e7).toISOString(),
      duration_seconds: 1800,
      languages_detected: ['en'],
      speaker_count: present.length,
      participants: present.map(({ name }) => name),
      folder_path: '',
    }
  })
  people.forEach((person, i) => {
    const org = pick(orgs, i)
    person.attributes = { role: 'Harbour pilot', org: org.name }
    const id = `${person.id}|works_at|${org.id}`
    store.relationships[id] = {
      id,
      fromId: person.id,
      toId: org.id,
      type: 'works_at',
      source: i % 4 ? 'meeting' : 'manual',
      updatedAt: at,
    }
    for (const predicate of ['prefers', 'lives_in', 'responsible_for']) {
      const id = `${person.id}|${predicate}`
      // Someone who was in no meeting gets these facts too, with no source meeting.
      store.facts[id] = {
        id,
        subjectId: person.id,
        predicate,
        object: 'the northern container terminal',
        source: 'meeting',
        sourceMeetingId: person.meetingIds[0],
        confidence: 0.8,
        updatedAt: at,
      }
    }
  })
  return { store, meetings }
}
