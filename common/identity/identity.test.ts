/*
 * Checks that names are compared alike in key building, entity lookup, duplicate search, text
 * search and speaker planning. The tables run from the bare name key up to whole speaker plans,
 * each later step relying on the earlier ones. Small in-memory stores serve as fixtures; two of
 * them are shared between the rows of a table, and their names and aliases collide on purpose, so
 * a changed entry can alter the expected result of several rows.
 */
import { expect, test } from 'vitest'
import { applySpeakerPlan, planSpeakerResolution, type SpeakerPlanInput } from '../speakers/speaker-plan.ts'
import { mergeCandidates } from './merge-candidates.ts'
import { namesAny } from './name-in-text.ts'
import { normalizeNameKey } from './name-key.ts'
import { resolveEntityId } from './resolve-entity.ts'
import { emptyVaultStore, type VaultEntity, type VaultStore } from './vault-store.ts'

/**
 * The kind is read from the part of the id before the colon, so a test id has to start with a
 * valid kind. The entity is spread last and can override each default.
 */
function storeOf(...entities: Array<Partial<VaultEntity> & { id: string; name: string }>): VaultStore {
  const store = emptyVaultStore()
  for (const entity of entities) {
    store.entities[entity.id] = {
      kind: entity.id.split(':')[0] as VaultEntity['kind'],
      aliases: [],
      attributes: {},
      notes: '',
      meetingIds: [],
      createdAt: '',
      updatedAt: '',
      ...entity,
    }
  }
  return store
}

// Width, case, accents, the kind of kana and a trailing honorific don't count, while voicing marks
// do: "がく" keeps its "が". An honorific with no name before it leaves an empty key.
test.each([
  ['Ｊｏｓé　 Vellan さん', 'jose vellan'],
  ['サトウ先生', 'さとう'],
  ['ｻﾄｳ', 'さとう'],
  ['がく', 'がく'],
  ['ガク くん', 'がく'],
  ['さん', ''],
  ['Søren Strauß', 'soren strauss'],
  ['Anna‑Lena', 'anna-lena'],
])('the name key of %j is %j', (name, key) => {
  expect(normalizeNameKey(name)).toBe(key)
})

// Each row holds a name, another spelling of it, and a name that looks close but belongs to
// somebody else. In the first row "ちゃん" in hiragana is an honorific, whereas "チャン" in katakana is
// part of the name.
test.each([
  ['クリス', 'クリスちゃん', 'クリスチャン'],
  ['マイケル チャン', 'ﾏｲｹﾙ・ﾁｬﾝ', 'マイケル'],
  ['田中 太郎', '田中太郎さん', '田中'],
  ['佐々 成政', '佐々　成政様', '佐々木 成政'],
  ['Sean O’Brien', "SEAN O'Brien", 'Sean Brien'],
  ['Ann Eliot', 'Ａｎｎ　Ｅｌｉｏｔ', 'Anne Liot'],
])('%s is %s and not %s, wherever names are compared', (name, same, other) => {
  const store = storeOf(
    { id: 'person:1', name },
    { id: 'person:2', name: same },
    { id: 'person:3', name: other },
  )
  // The second person has the same key, so this also fixes that the entity stored first is the one
  // found.
  expect(resolveEntityId(store, same)).toBe('person:1')
  expect(resolveEntityId(store, other)).toBe('person:3')
  // No entity is excluded here, so the name's own entity is listed too. Both score 0.9 without
  // employers, and the tie is settled by id, which puts person:1 first.
  const alike = mergeCandidates(store, name).filter(({ reason }) => reason === 'same-name')
  expect(alike.map(({ intoId }) => intoId)).toEqual(['person:1', 'person:2'])
})

// A name counts only where it ends in the text: "Joanna" doesn't name Joan, but an honorific and a
// particle may follow, as in "クリスちゃんは".
test.each([
  ['Joanna said so.', 'Joan', false],
  ['Did José call?', 'jose', true],
  ['クリスチャンは何と？', 'クリス', false],
  ['クリスちゃんは何と？', 'クリス', true],
])('"%s" names %s: %s', (text, name, isNamed) => {
  expect(namesAny(text, [name])).toBe(isNamed)
})

/**
 * "Kim" and "Doctor" each fit two entities, which makes the order of precedence visible. The user
 * has "Boss" as a plain alias only, without confirmedSelfAliases, so that word must not lead to
 * them.
 */
const contacts = storeOf(
  {
    id: 'person:zoe',
    name: 'Zoe',
    aliases: ['Kim', 'Doctor'],
    mergedFrom: [{ id: 'person:old', name: 'Zoe Old', at: '' }],
  },
  { id: 'person:self', name: 'Ada', aliases: ['Boss'] },
  { id: 'person:kim-lee', name: 'Kim Lee', aliases: ['Kim'] },
  { id: 'person:jose', name: 'Jose' },
  { id: 'org:doctor', name: 'Doctor' },
)

// Without a kind, "doctor" means the org of that name rather than Zoe's alias; asking for a person
// turns it round. A merged-away id or name leads to the entity that absorbed it. "constructor"
// guards against finding a property that every object inherits.
test.each([
  // reference, kind, entity
  ['person:jose', undefined, 'person:jose'],
  ['person:jose', 'org', null],
  ['José さん', undefined, 'person:jose'],
  ['SELF', undefined, 'person:self'],
  ['self', 'org', null],
  ['Myself', 'person', 'person:self'],
  ['Boss', undefined, null], // not a confirmed name of the user
  ['Kim', undefined, 'person:kim-lee'],
  ['doctor', undefined, 'org:doctor'],
  ['doctor', 'person', 'person:zoe'],
  ['person:old', 'person', 'person:zoe'],
  ['zoe old', 'person', 'person:zoe'],
  ['constructor', undefined, null],
  [' ', undefined, null],
] as const)('%j as %s means %s', (reference, kind, entity) => {
  expect(resolveEntityId(contacts, reference, kind)).toBe(entity)
})

test('somebody literally called "Me" wins over the user', () => {
  const store = storeOf({ id: 'person:self', name: 'Ada' }, { id: 'person:x', name: 'Me' })
  expect(resolveEntityId(store, 'me')).toBe('person:x')
})

/**
 * "Kim Lee" is the name of one person and an alias of another, which gives the ambiguous case.
 * Jose once absorbed Pepe, so a link to person:pepe has to end at Jose.
 */
const people = storeOf(
  { id: 'person:kim-lee', name: 'Kim Lee' },
  { id: 'person:kim', name: 'Kim', aliases: ['kim lee', 'Kimmy'] },
  { id: 'person:self', name: 'Ada', aliases: ['Addie'] },
  { id: 'person:jose', name: 'Jose', mergedFrom: [{ id: 'person:pepe', name: 'Pepe', at: '' }] },
  { id: 'org:acme', name: 'Acme' },
)
const asAda = { profileName: 'Ada' }
const fromJose = { ...asAda, foreignShare: { ownerName: ' Jose ' } }

// Each row gives the speaker, the input beyond the defaults, and the part of the plan that
// matters. A link to a missing entity falls back to the label, as with person:gone and "Kimmy".
// "José " plans a new person although Jose has the same name key.
test.each<[{ label?: string; entityId?: string }, Partial<SpeakerPlanInput>, object]>([
  [{ label: ' ME ' }, {}, { action: 'self', entityId: 'person:self' }],
  [{ label: 'ada' }, asAda, { action: 'self', entityId: 'person:self' }],
  [{ label: 'Addie' }, {}, { action: 'link', entityId: 'person:self' }],
  [{ label: 'X', entityId: 'person:self' }, {}, { action: 'self', entityId: 'person:self' }],
  [{ label: 'X', entityId: 'person:pepe' }, {}, { action: 'link', entityId: 'person:jose' }],
  [{ label: 'Kimmy', entityId: 'person:gone' }, {}, { action: 'link', entityId: 'person:kim' }],
  [{ label: 'guest speaker 12' }, {}, { action: 'skip' }],
  [{}, { profileName: '' }, { action: 'skip' }],
  [{ label: 'KIM LEE' }, {}, { action: 'ambiguous', candidateIds: ['person:kim-lee', 'person:kim'] }],
  [{ label: 'José ' }, {}, { action: 'create', createName: 'José' }],
  [{ label: 'constructor' }, {}, { action: 'create', createName: 'constructor' }],
  [{ label: 'Acme' }, {}, { action: 'create', createName: 'Acme' }],
  // Somebody else's "me" is that person, and their links mean nothing here.
  [{ label: 'Me' }, fromJose, { action: 'link', entityId: 'person:jose' }],
  [{ label: 'X', entityId: 'person:self' }, fromJose, { action: 'link', entityId: 'person:jose' }],
  [{ label: 'Kimmy', entityId: 'person:jose' }, fromJose, { action: 'link', entityId: 'person:kim' }],
  [{ label: 'me' }, { ...asAda, foreignShare: { ownerName: 'ADA' } }, { action: 'self' }],
  [{ label: 'me' }, { foreignShare: { ownerName: null } }, { action: 'skip', displayLabel: 'Speaker 3' }],
  [{ label: 'me' }, { foreignShare: { ownerName: 'Me' } }, { action: 'skip', displayLabel: 'Speaker 3' }],
])('a speaker %j is planned with %j as %j', (speaker, input, planned) => {
  const [entry] = planSpeakerResolution({ speakers: [{ id: 2, ...speaker }], store: people, ...input })
  expect(entry).toMatchObject({ speakerId: 2, ...planned })
  // toMatchObject ignores additional properties, so an unexpected displayLabel would go unnoticed
  // without this check.
  if (!('displayLabel' in planned)) expect(entry).not.toHaveProperty('displayLabel')
})

test('speakers take the names that the plan found and keep everything else', () => {
  const speakers = ['Me', 'kimmy', 'kim lee', 'Speaker 4', ' Mia '].map((label, id) => ({
    id,
    label,
    voiceHint: ['x'],
  }))
  // "kim lee" is ambiguous and keeps its label, and " Mia " is trimmed as a new person. Speaker 9
  // joins after planning, has no entry in the plan and must come through unchanged.
  const plan = planSpeakerResolution({ speakers, store: people })
  const named = applySpeakerPlan([...speakers, { id: 9, label: 'New' }], plan, new Map([[1, 'Kim']]))
  expect(named.map(speaker => speaker.label)).toEqual(['Me', 'Kim', 'kim lee', 'Speaker 4', 'Mia', 'New'])
  expect(named[1]).toEqual({ id: 1, label: 'Kim', voiceHint: ['x'] })
})
